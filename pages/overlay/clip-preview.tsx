/** The selected clip full size, while the store's `previewOpen` holds. */
export function ClipPreviewModal() {
  return null
}
