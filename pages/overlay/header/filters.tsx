import { useRef, useState, type ReactNode } from 'react'
import type { ClipKind } from '../../../packages/shared/clip.ts'
import { offeredDevicePresets } from '../../../packages/shared/device-filters.ts'
import type { DeviceFacet } from '../../../packages/shared/search-filters.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore, type DeviceFilter } from '../../store/app-store.ts'
import { classNames } from '../../ui/class-names.ts'
import { getPlatformLabel, shortDeviceName } from '../../ui/device-labels.ts'
import { ChevronDownIcon, DevicesIcon, FilterIcon, LaptopIcon, MobileIcon, type Icon } from '../../ui/icons.tsx'
import { Menu, MenuItem, MenuLabel } from '../../ui/menu.tsx'
import { KIND_OPTIONS } from './kind-options.ts'
import './filters.css'

interface FilterMenuProps {
  /** What it narrows the shelf by; also the tooltip. */
  title: string
  icon: Icon
  /** The present choice in a word or two. */
  label: string
  isSet: boolean
  compact: boolean
  onOpen?: () => void
  /** The menu's entries; `choose` makes a choice and closes the menu. */
  children: (choose: (pick: () => void) => () => void) => ReactNode
}

function FilterMenu({ title, icon: Glyph, label, isSet, compact, onOpen, children }: FilterMenuProps) {
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const choose = (pick: () => void) => () => {
    pick()
    setOpen(false)
  }
  return (
    <>
      <button
        ref={button}
        type="button"
        className={classNames('filter-button', isSet && 'filter-button-set')}
        aria-haspopup="menu"
        aria-expanded={open}
        aria-label={`${title}: ${label}`}
        data-tooltip={title}
        onClick={() => {
          if (!open) onOpen?.()
          setOpen(!open)
        }}
      >
        <Glyph size={14} />
        {!compact && <span>{label}</span>}
        <ChevronDownIcon size={12} />
      </button>
      <Menu
        open={open}
        onClose={() => setOpen(false)}
        opener={button}
        align="end"
        label={title}
        className="filter-menu"
      >
        {children(choose)}
      </Menu>
    </>
  )
}

/** Narrows the shelf to one kind of content. */
export function KindFilterMenu({ compact = false }: { compact?: boolean }) {
  const kindFilter = useAppStore((state) => state.kindFilter)
  const setKindFilter = useAppStore((state) => state.setKindFilter)
  const chosen = KIND_OPTIONS.find(({ kind }) => kind === kindFilter)
  const rows: { kind: ClipKind | null; label: string; icon: Icon }[] = [
    { kind: null, label: 'All types', icon: FilterIcon },
    ...KIND_OPTIONS,
  ]
  return (
    <FilterMenu
      title="Filter by content type"
      icon={chosen?.icon ?? FilterIcon}
      label={chosen?.label ?? 'All types'}
      isSet={chosen !== undefined}
      compact={compact}
    >
      {(choose) =>
        rows.map(({ kind, label, icon }) => [
          <MenuItem
            key={label}
            icon={icon}
            checked={kind === (chosen?.kind ?? null)}
            onClick={choose(() => setKindFilter(kind))}
          >
            {label}
          </MenuItem>,
          kind === null && <MenuLabel key="heading">Content type</MenuLabel>,
        ])
      }
    </FilterMenu>
  )
}

const PHONES = ['iphone', 'ios', 'android', 'mobile']
const deviceIcon = (platform: string): Icon =>
  PHONES.some((name) => platform.includes(name)) ? MobileIcon : LaptopIcon

interface DeviceRow {
  filter: DeviceFilter
  icon: Icon
  detail?: string
}

const deviceRow = ({ deviceId, deviceName, platform, count }: DeviceFacet): DeviceRow => ({
  filter: { id: `device:${deviceId}`, label: shortDeviceName(deviceName), deviceId },
  icon: deviceIcon(platform),
  detail: `${getPlatformLabel(platform)} · ${count.toLocaleString()}`,
})

const platformRows = (devices: readonly DeviceFacet[]): DeviceRow[] =>
  offeredDevicePresets(devices.map(({ platform }) => platform)).map(({ id, label, platforms }) => ({
    filter: { id: `platform:${id}`, label, platforms: [...platforms] },
    icon: deviceIcon(id),
  }))

/** Narrows the shelf to the clips of one device or of all devices of a kind. */
export function DeviceFilterMenu({ compact = false }: { compact?: boolean }) {
  const deviceFilter = useAppStore((state) => state.deviceFilter)
  const setDeviceFilter = useAppStore((state) => state.setDeviceFilter)
  const [devices, setDevices] = useState<DeviceFacet[]>([])
  const groups = [
    { heading: 'Devices', rows: devices.map(deviceRow) },
    { heading: 'Platforms', rows: platformRows(devices) },
  ]
  return (
    <FilterMenu
      title="Filter by device"
      icon={DevicesIcon}
      label={deviceFilter?.label ?? 'All devices'}
      isSet={deviceFilter !== null}
      compact={compact}
      onOpen={() =>
        void core()
          .clipboard.devices()
          .then(setDevices, () => setDevices([]))
      }
    >
      {(choose) => (
        <>
          <MenuItem icon={DevicesIcon} checked={deviceFilter === null} onClick={choose(() => setDeviceFilter(null))}>
            All devices
          </MenuItem>
          {groups.map(({ heading, rows }) => [
            rows.length > 0 && <MenuLabel key={heading}>{heading}</MenuLabel>,
            ...rows.map(({ filter, icon, detail }) => (
              <MenuItem
                key={filter.id}
                icon={icon}
                hint={detail}
                checked={deviceFilter?.id === filter.id}
                onClick={choose(() => setDeviceFilter(filter))}
              >
                {filter.label}
              </MenuItem>
            )),
          ])}
        </>
      )}
    </FilterMenu>
  )
}
