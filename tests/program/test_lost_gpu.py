"""The GPU that draws the 3D and shows the window is lost in the middle of a game, or only the window's surface."""

import json

from menu_case import GAME_TOP, MenuCase
from morvek_case import BUILD, TITLES
from window_case import PATIENCE

YELLOW = 0xFFFF00


class LostGpu(MenuCase):
    def play(self, **variables):
        driver = {"file_format_version": "1.0.0",
                  "ICD": {"api_version": "1.3.0", "library_path": str(BUILD / "bin" / "frail_gpu.so")}}
        manifest = self.put("frail_lvp.json", json.dumps(driver).encode())
        self.put(self.settings, b"resolution = 1\n")
        self.start_display()
        # The validation layer would count work as submitted that a lost device has refused.
        self.start("--mute", "--rasterizer", "hardware", TITLES / "coins.cxi", VK_DRIVER_FILES=str(manifest),
                   VK_INSTANCE_LAYERS="", **variables)
        self.expect("shown straight from the GPU")
        self.find_window("^Morvek")
        self.expect_coin(1)

    def expect_coin(self, number: int):
        self.expect_picture({(40 * number - 20, GAME_TOP + 20): YELLOW, (40 * number + 20, GAME_TOP + 20): 0})

    def take_coin(self, number: int):
        self.tool("xdotool", "keydown", "x")
        self.expect_coin(number)
        self.tool("xdotool", "keyup", "x")

    def read_the_notice(self):
        self.click_at(335, self.find("The GPU stopped working")[1] + 90)
        self.expect_gone("The GPU stopped working")

    def expect_opengl(self):
        """OpenGL opens a window of its own."""
        self.expect("presenting with OpenGL instead")
        self.find_window("^Morvek")
        self.read_the_notice()

    def test_the_game_goes_on_in_software_and_a_reset_takes_the_new_device(self):
        self.play()
        # The driver takes a while to come back.
        (self.folder / "lost").write_bytes(b"12345678")
        self.read_the_notice()
        self.take_coin(2)
        self.press("Escape")
        self.click("Reset")
        self.expect("shown straight from the GPU")
        self.expect_coin(1)

        # A renderer that draws nothing does not notice the loss by itself, nor does a menu that stands still.
        self.press("Escape")
        resume = self.find("Resume")
        (self.folder / "lost").touch()
        self.tool("xdotool", "mousemove", *resume)
        self.read_the_notice()
        self.click("Resume")
        self.expect_coin(1)
        self.quit()
        self.assertEqual(self.log().count("the GPU stopped working, drawing in software"), 2)

    def test_a_lost_surface_is_renewed_and_one_that_stays_lost_gives_way_to_opengl(self):
        self.play()
        lost = self.folder / "surface lost"
        lost.touch()
        self.expect("presentation failed: acquiring an image: ERROR_SURFACE_LOST_KHR")
        self.take_coin(2)
        self.assertFalse(lost.exists())
        self.assertNotIn("drawing in software", self.log())

        lost.mkdir()
        self.expect_opengl()
        self.take_coin(3)
        self.quit()

    def test_without_a_new_device_opengl_takes_over(self):
        self.play()
        (self.folder / "lost").mkdir()
        self.expect_opengl()
        self.expect_coin(1)
        self.quit()

    def test_when_nothing_can_show_the_game_the_program_ends_with_a_sentence(self):
        self.play(SDL_OPENGL_LIBRARY="missing")
        (self.folder / "lost").mkdir()
        self.expect("morvek: presentation failed: the GPU stopped working, creating the device: ")
        self.assertEqual(self.program.wait(PATIENCE), 1)
