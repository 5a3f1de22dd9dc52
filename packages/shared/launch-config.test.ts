import { expect, test } from 'vitest'
import { DEFAULT_LAUNCH_CONFIG, parseLaunchConfig } from './launch-config.ts'

test('a flag that the backend leaves open takes its default, one that is off stays off', () => {
  expect(parseLaunchConfig(undefined)).toEqual(DEFAULT_LAUNCH_CONFIG)
  expect(parseLaunchConfig({ waitlistMode: null, mobileWaitlistMode: false, affiliatesEnabled: true })).toEqual({
    waitlistMode: false,
    mobileWaitlistMode: false,
    affiliatesEnabled: true,
  })
})
