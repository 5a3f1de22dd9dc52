import type { RowTable } from '../row-renderer.ts'

export const CAPTURE_ROWS: RowTable = {}
