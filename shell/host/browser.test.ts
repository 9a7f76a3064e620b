import { expect, it } from 'vitest'
import { whyNot } from './browser.ts'

it.each([
  {
    words: `[1:1:ERROR:process_singleton_posix.cc:1046] Failed to create socket directory.
      [1:1:ERROR:chrome_main_delegate.cc:624] Failed to create a ProcessSingleton for your profile directory.`,
    explanation: 'Nothing can be stored in',
  },
  {
    words:
      '[1:1:ERROR:process_singleton_posix.cc:367] The profile appears to be in use by another Chromium process',
    explanation: 'Another program uses the data folder /data',
  },
  {
    words: `[1:1:ERROR:ozone_platform_x11.cc:257] Missing X server or $DISPLAY
      [1:1:ERROR:env.cc:253] The platform failed to initialize.  Exiting.`,
    explanation: "can't be reached",
  },
  {
    words: `[1:1:ERROR:ozone_platform_wayland.cc:288] Failed to initialize Wayland platform
      [1:1:ERROR:env.cc:253] The platform failed to initialize.  Exiting.`,
    explanation: "can't be reached",
  },
  {
    words:
      '[1:1:ERROR:zygote_host_impl_linux.cc:130] No usable sandbox! If you want to live dangerously, use --no-sandbox.',
    explanation: 'sudo apt-get install chromium-sandbox',
  },
  { words: 'Segmentation fault', explanation: 'Chromium could not be started: Segmentation fault' },
])('explains why the browser does not start: "$explanation"', ({ words, explanation }) => {
  expect(whyNot(words, '/data').message).toContain(explanation)
})
