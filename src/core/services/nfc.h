// The tag reader's service.
#pragma once

struct NfcState {};
