import type { ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { rowDomId } from '../model/row-renderer.ts'
import { useRowBusy } from '../model/settings-model.ts'
import './row-button.css'

interface RowButtonProps {
  itemId: string
  disabled?: boolean
  onClick: () => void
  children: ReactNode
  variant?: 'outline' | 'default' | 'destructive'
  /** The accessible name, where the words on the button are not enough. */
  label?: string
}

/** The button of a row that does something. It keeps the focus while its row is busy, but takes no press. */
export function RowButton({ itemId, disabled, onClick, children, variant = 'outline', label }: RowButtonProps) {
  const isBusy = useRowBusy(itemId)
  return (
    <Button
      size="sm"
      variant={variant === 'destructive' ? 'outline' : variant}
      className={classNames('row-button', variant === 'destructive' && 'row-button-destructive')}
      disabled={disabled}
      aria-disabled={isBusy || undefined}
      aria-busy={isBusy || undefined}
      aria-label={label}
      aria-describedby={`${rowDomId(itemId)}-desc`}
      onClick={() => {
        if (!isBusy) onClick()
      }}
    >
      {children}
    </Button>
  )
}
