import type { RowTable } from '../row-renderer.ts'

export const ENCRYPTION_ROWS: RowTable = {}
