import type { RowTable } from '../row-renderer.ts'

export const HELP_ROWS: RowTable = {}
