import type { RowTable } from '../row-renderer.ts'

export const LIBRARY_ROWS: RowTable = {}
