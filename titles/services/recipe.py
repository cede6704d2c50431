"""The last letter of the product code gives the title a European console."""


def build(title):
    title.pack(title.link(title.compile()), product_code="MVK-P-TESP")
