"""An image that only the new model runs, in its mode of 124 MiB."""


def build(title):
    title.pack(title.link(title.compile()), model="new", new_model_mode=1)
