import type { RowTable } from '../row-renderer.ts'

export const APPEARANCE_ROWS: RowTable = {}
