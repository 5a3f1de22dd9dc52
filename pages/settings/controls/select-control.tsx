import type { ComponentProps } from 'react'
import { Select } from '../../ui/menu.tsx'
import './select-control.css'

/** The drop-down list of a row: no wider than leaves room for the row's words. */
export const SelectControl = (props: Omit<ComponentProps<typeof Select<string>>, 'className'>) => (
  <Select {...props} className="select-control" />
)
