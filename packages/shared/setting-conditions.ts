/** Why a settings row is disabled, by the condition that does not hold. */
export const SETTING_CONDITION_REASONS = {
  e2eeOff: 'Turn off encryption to use this',
  e2eeOn: 'Turn on encryption to use this',
  e2eeLocked: 'Only needed while this device is locked',
  e2eeUnlocked: 'Unlock this device to use this',
  e2eePasswordOnly: 'Only needed before this device is verified',
  deviceVerified: 'Verify this device with your recovery code first',
  hasPasswordAuth: 'Your account signs in with Google or Apple',
  affiliatesEnabled: 'Invites are not available right now',
  syncOn: 'Turn on Cloud sync to use this',
  e2eeKeywrapThere: 'Encryption was turned off elsewhere',
  e2eeKeywrapRemoved: 'Only needed when encryption was turned off elsewhere',
  pendingDeviceApprovals: 'No devices are waiting',
  captureManualOrPaused: 'Pause capture or switch to Manual to use this',
  quickPasteOn: 'Turn on Quick paste to use this',
  pasteQueueOn: 'Turn on Paste queue to use this',
  pasteShortcutsOn: 'Turn on Quick paste or Paste queue to use this',
  aiOn: 'Turn on AI actions to use this',
  imageCaptionsOn: 'Turn on Image descriptions to use this',
  detectSensitiveOn: 'Turn on Blur sensitive content to use this',
  shelfVertical: 'Put the shelf on the side to use this',
  textExpansionAvailable: "This build can't expand snippets as you type",
} as const

export type SettingCondition = keyof typeof SETTING_CONDITION_REASONS
