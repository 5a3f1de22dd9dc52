import type { RowTable } from '../row-renderer.ts'

export const PASTE_ROWS: RowTable = {}
