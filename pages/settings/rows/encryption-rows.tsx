import { Chip } from '../../ui/chip.tsx'
import type { RowControlProps, RowTable } from '../model/row-renderer.ts'

const TONES = { On: 'accent', Locked: 'warning' } as const

function StatusValue({ row: { value } }: RowControlProps) {
  if (!value) return null
  return <Chip tone={TONES[value as keyof typeof TONES] ?? 'quiet'}>{value}</Chip>
}

export const encryptionRows: RowTable = {
  'encryption.status': { Control: StatusValue },
}
