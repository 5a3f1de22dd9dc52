export function KindFilterMenu(_props: { compact?: boolean }) {
  return null
}

export function DeviceFilterMenu(_props: { compact?: boolean }) {
  return null
}
