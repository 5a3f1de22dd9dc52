export function CaptioningIndicator() {
  return null
}

export function FileTransferIndicator() {
  return null
}

export function PasteQueueIndicator() {
  return null
}

export function UsageStat() {
  return null
}

export function ShortcutLegend() {
  return null
}

/** Takes the footer's place while several clips are selected. */
export function SelectionBar() {
  return null
}
