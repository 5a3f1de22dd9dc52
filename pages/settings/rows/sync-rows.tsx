import type { RowTable } from '../row-renderer.ts'

export const SYNC_ROWS: RowTable = {}
