import type { RowTable } from '../row-renderer.ts'

export const AI_ROWS: RowTable = {}
