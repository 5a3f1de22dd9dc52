import type { RowTable } from '../row-renderer.ts'

export const ACCOUNT_ROWS: RowTable = {}
