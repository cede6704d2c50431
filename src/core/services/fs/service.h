// The file-system service.
#pragma once

struct FsService {};
