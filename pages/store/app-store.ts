import { create } from 'zustand'
import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { ClipboardListItem, ClipKind } from '../../packages/shared/clip.ts'
import { SYSTEM_COLLECTIONS, type Collection } from '../../packages/shared/search-filters.ts'
import { clipShelfRecency, insertNewestFirst } from '../../packages/shared/shelf-rules.ts'
import type { OnboardingAnswers } from '../../packages/shared/vellumate-api.ts'
import { PREVIEW_SAMPLE_ANSWERS } from './sample-answers.ts'
import { afterLoss, selectedIdOf } from './selection.ts'

/** Most clips held in the page; older and newer ones are fetched as the shelf scrolls. */
export const MAX_WINDOW_ITEMS = 250

/** The first item's virtual index at the top of the results: room for clips that come in front. */
export const INITIAL_FIRST_ITEM_INDEX = 100_000

export interface ToastMessage {
  message: string
  /** 4000 when absent. */
  durationMs?: number
  actionLabel?: string
  onAction?: () => void
}

/** Clips of certain devices: of one device, or of all devices of some platforms. */
export interface DeviceFilter {
  id: string
  label: string
  deviceId?: string
  platforms?: string[]
}

export type OnboardingTrack = 'first' | 'sync'

export const UPDATE_PREVIEW_MODES = ['popup', 'badge', 'downloading'] as const
export type UpdatePreviewMode = (typeof UPDATE_PREVIEW_MODES)[number]

/** What the panel of the AI shows. */
export interface AiResult {
  title: string
  /** The answer or the error; empty while busy. */
  text: string
  busy: boolean
  error?: boolean
}

interface AppStoreData {
  /** The loaded part of the result list, newest first. */
  items: ClipboardListItem[]
  collections: Collection[]
  /** None until the user goes to a clip. What is selected then, `selection.ts` tells. */
  chosenId: string | null
  selectedCollectionId: string
  /** The committed search text; the field itself may already show more. */
  searchQuery: string
  deviceFilter: DeviceFilter | null
  kindFilter: ClipKind | null
  previewOpen: boolean
  /** None until first loaded. */
  settings: AppSettings | null
  /** The core is asked for the first clips of the present view. */
  isLoading: boolean
  /** The view that the loaded clips belong to. */
  shownView: string
  /** Why the first page could not be had, for the user. */
  loadError: string | null
  isOverlayVisible: boolean
  /** Outlives the shelf: an answer that comes while that is closed is shown with its next opening. */
  aiResult: AiResult | null
  /** In the order of selection, which is the order of pasting. */
  selectedIds: ReadonlySet<string>
  currentClipboardId: string | null
  /** False where the desktop lends no keys to programs: then no card has a shortcut. */
  areKeysLent: boolean
  /** The clip that came last, wherever its time puts it. */
  lastNewId: string | null
  /** Older results exist beyond the loaded ones. */
  hasMore: boolean
  /** Newer results were dropped from the loaded ones and can be had again. */
  hasNewer: boolean
  /** Virtual index of the first loaded clip: moves by exactly the clips that come or go before it. */
  firstItemIndex: number
  loadingMore: boolean
  /** The selected card shows its sensitive content. */
  revealSensitive: boolean
  toast: ToastMessage | null
  onboardingStep: number
  onboardingAnswers: OnboardingAnswers
  onboardingPreview: { active: true; track: OnboardingTrack } | null
  updatePreview: { active: true; mode: UpdatePreviewMode; previewVersion: string } | null
}

interface AppStoreActions {
  setItems: (items: ClipboardListItem[], hasMore?: boolean) => void
  prependItem: (item: ClipboardListItem) => void
  updateItem: (item: ClipboardListItem) => void
  removeItem: (id: string) => void
  setCollections: (collections: Collection[]) => void
  setChosenId: (id: string | null) => void
  setSelectedCollectionId: (id: string) => void
  setSearchQuery: (query: string) => void
  setDeviceFilter: (filter: DeviceFilter | null) => void
  setKindFilter: (kind: ClipKind | null) => void
  setPreviewOpen: (open: boolean) => void
  setSettings: (settings: AppSettings) => void
  setLoading: (loading: boolean) => void
  setLoadingMore: (loading: boolean) => void
  setOverlayVisible: (visible: boolean) => void
  setAiResult: (result: AiResult | null) => void
  setRevealSensitive: (reveal: boolean) => void
  setToast: (toast: ToastMessage | null) => void
  clearSelection: () => void
  setOnboardingStep: (step: number) => void
  setOnboardingAnswers: (patch: OnboardingAnswers) => void
  resetOnboarding: () => void
  startOnboardingPreview: (track: OnboardingTrack, stepIndex?: number, seedAnswers?: boolean) => void
  setOnboardingPreviewTrack: (track: OnboardingTrack, stepIndex?: number) => void
  exitOnboardingPreview: () => void
  startUpdatePreview: (mode: UpdatePreviewMode, previewVersion: string) => void
  setUpdatePreviewMode: (mode: UpdatePreviewMode) => void
  exitUpdatePreview: () => void
}

export type AppStoreState = AppStoreData & AppStoreActions

const INITIAL: AppStoreData = {
  items: [],
  collections: [],
  chosenId: null,
  selectedCollectionId: SYSTEM_COLLECTIONS.ALL,
  searchQuery: '',
  deviceFilter: null,
  kindFilter: null,
  previewOpen: false,
  settings: null,
  isLoading: true,
  shownView: '',
  loadError: null,
  isOverlayVisible: false,
  aiResult: null,
  selectedIds: new Set(),
  lastNewId: null,
  currentClipboardId: null,
  areKeysLent: true,
  hasMore: false,
  hasNewer: false,
  firstItemIndex: INITIAL_FIRST_ITEM_INDEX,
  loadingMore: false,
  revealSensitive: false,
  toast: null,
  onboardingStep: 0,
  onboardingAnswers: {},
  onboardingPreview: null,
  updatePreview: null,
}

/** The shelf is a sidebar rather than a strip along the bottom. */
export const isSidebar = ({ settings }: AppStoreState) => (settings?.shelfLayout ?? 'horizontal') !== 'horizontal'

/** The window belongs to the first steps, or to a preview of them, and not to the shelf. */
export const isOnboarding = ({ settings, onboardingPreview }: AppStoreState) =>
  onboardingPreview !== null || settings?.hasOnboarded === false

/** News of a single clip comes without its content, which the page may hold already. */
const withKnownContent = (item: ClipboardListItem, known: ClipboardListItem): ClipboardListItem =>
  item.content === '' && item.type !== 'image' ? { ...item, content: known.content } : item

/** The chosen clip has just been marked as sensitive: that must be seen. */
const isHiddenNow = (item: ClipboardListItem, { chosenId, items }: AppStoreState) =>
  item.id === chosenId &&
  item.metadata.sensitive === true &&
  items.some(({ id, metadata }) => id === item.id && metadata.sensitive !== true)

/** The view state that the screens of one window share. Actions replace lists and sets, never change them in place. */
export const useAppStore = create<AppStoreState>()((set) => ({
  ...INITIAL,

  setItems: (items, hasMore = items.length > 0) => set({ items, hasMore, loadingMore: false }),
  prependItem: (item) =>
    set((state) => {
      const all = insertNewestFirst(state.items, item, clipShelfRecency)
      // Its place is before the loaded ones, whose page will bring it.
      if (state.hasNewer && all[0] === item) return state
      return { items: all.slice(0, MAX_WINDOW_ITEMS), hasMore: state.hasMore || all.length > MAX_WINDOW_ITEMS }
    }),
  updateItem: (item) =>
    set((state) =>
      state.items.some((one) => one.id === item.id)
        ? {
            items: state.items.map((one) => (one.id === item.id ? withKnownContent(item, one) : one)),
            revealSensitive: state.revealSensitive && !isHiddenNow(item, state),
          }
        : state,
    ),
  removeItem: (id) =>
    set((state) => {
      const items = state.items.filter((item) => item.id !== id)
      return {
        items: items.length < state.items.length ? items : state.items,
        ...afterLoss(state, (one) => one !== id),
      }
    }),

  setCollections: (collections) =>
    set(({ selectedCollectionId }) => {
      // It may have been deleted or hidden in the settings, or on another device.
      const isThere = collections.some(({ id, enabled }) => enabled && id === selectedCollectionId)
      return { collections, selectedCollectionId: isThere ? selectedCollectionId : SYSTEM_COLLECTIONS.ALL }
    }),
  // One marked clip is no more than the chosen one: whoever goes on to another means that.
  setChosenId: (chosenId) =>
    set(({ selectedIds }) => ({
      chosenId,
      selectedIds: selectedIds.size === 1 && !(chosenId && selectedIds.has(chosenId)) ? new Set() : selectedIds,
    })),
  setSelectedCollectionId: (selectedCollectionId) => set({ selectedCollectionId }),
  setSearchQuery: (searchQuery) => set({ searchQuery }),
  setDeviceFilter: (deviceFilter) => set({ deviceFilter }),
  setKindFilter: (kindFilter) => set({ kindFilter }),
  // What is looked at stays, whatever arrives.
  setPreviewOpen: (previewOpen) =>
    set((state) => (previewOpen ? { previewOpen, chosenId: selectedIdOf(state) } : { previewOpen })),
  setSettings: (settings) =>
    set((state) => {
      // The first sign-in brings other questions: a step of the old ones must never be drawn among them.
      const startsOver = state.settings !== null && state.settings.hasSignedIn !== settings.hasSignedIn
      return startsOver && !state.onboardingPreview ? { settings, onboardingStep: 0 } : { settings }
    }),
  setLoading: (isLoading) => set({ isLoading }),
  setLoadingMore: (loadingMore) => set({ loadingMore }),
  // What was seen before the shelf closed is not shown again.
  setOverlayVisible: (isOverlayVisible) =>
    set(isOverlayVisible ? { isOverlayVisible } : { isOverlayVisible, aiResult: null }),
  setAiResult: (aiResult) => set({ aiResult }),
  setRevealSensitive: (revealSensitive) => set({ revealSensitive }),
  setToast: (toast) => set({ toast }),

  clearSelection: () => set({ selectedIds: new Set(), chosenId: null }),

  setOnboardingStep: (onboardingStep) => set({ onboardingStep }),
  setOnboardingAnswers: (patch) => set((state) => ({ onboardingAnswers: { ...state.onboardingAnswers, ...patch } })),
  resetOnboarding: () => set({ onboardingStep: 0, onboardingAnswers: {} }),
  startOnboardingPreview: (track, stepIndex = 0, seedAnswers = true) =>
    set({
      onboardingPreview: { active: true, track },
      onboardingStep: Math.max(0, stepIndex),
      onboardingAnswers: seedAnswers ? { ...PREVIEW_SAMPLE_ANSWERS } : {},
    }),
  setOnboardingPreviewTrack: (track, stepIndex = 0) =>
    set({ onboardingPreview: { active: true, track }, onboardingStep: Math.max(0, stepIndex) }),
  exitOnboardingPreview: () => set({ onboardingPreview: null, onboardingStep: 0, onboardingAnswers: {} }),

  startUpdatePreview: (mode, previewVersion) => set({ updatePreview: { active: true, mode, previewVersion } }),
  setUpdatePreviewMode: (mode) =>
    set((state) => (state.updatePreview ? { updatePreview: { ...state.updatePreview, mode } } : state)),
  exitUpdatePreview: () => set({ updatePreview: null }),
}))
