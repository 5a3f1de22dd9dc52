import { createStore } from 'zustand/vanilla'
import type { SettingsModel } from './settings-model.ts'

export function createModelStore() {
  const model = createStore<SettingsModel>(() => {
    throw new Error('not yet')
  })
  return { model, start: (): (() => void) => () => {}, openInvites: (_open: boolean) => {} }
}
