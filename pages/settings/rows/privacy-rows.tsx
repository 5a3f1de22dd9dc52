import type { RowTable } from '../row-renderer.ts'

export const PRIVACY_ROWS: RowTable = {}
