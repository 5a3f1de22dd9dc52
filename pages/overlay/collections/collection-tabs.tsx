import { useEffect, useRef, useState, type KeyboardEvent, type MouseEvent } from 'react'
import { SYSTEM_COLLECTIONS, type Collection } from '../../../packages/shared/search-filters.ts'
import { useAppStore } from '../../store/app-store.ts'
import { IconButton } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { collectionIcon } from '../../ui/collection-icon.ts'
import { EditIcon, EyeIcon, EyeOffIcon, PlusIcon, TrashIcon, UsersIcon, type Icon } from '../../ui/icons.tsx'
import { Menu, MenuItem, MenuLabel } from '../../ui/menu.tsx'
import {
  createCollection,
  deleteCollection,
  hideCollection,
  renameCollection,
  restoreCollection,
} from './collection-commands.ts'
import { useFadedEnds } from './faded-ends.ts'
import { NameEditor } from './name-editor.tsx'
import { useSlidingOrder } from './sliding.ts'
import { useTabDrag } from './tab-drag.ts'
import { isFocusByPointer } from '../../ui/focus-origin.ts'
import { bindShelfWheelScroll } from '../../ui/wheel-scroll.ts'
import './collection-tabs.css'

const isCustom = ({ isSystem, kind }: Collection) => !isSystem && kind !== 'shared'
const isHideable = ({ id, kind }: Collection) =>
  id !== SYSTEM_COLLECTIONS.ALL && id !== SYSTEM_COLLECTIONS.SHARED_WITH_ME && kind !== 'shared'

/** What floats above the row: one thing at a time. */
type Open = { what: 'plus-menu' | 'new' } | { what: 'tab-menu' | 'rename'; collection: Collection; at: Place }

interface Place {
  left: number
  top: number
}

function TabLabel({ collection, icon: Glyph }: { collection: Collection; icon: Icon }) {
  return (
    <>
      <Glyph size={14} />
      <span className="collection-tab-name">{collection.name}</span>
      {collection.kind === 'shared' && (collection.memberCount ?? 0) > 0 && (
        <span className="collection-tab-people">
          <UsersIcon size={12} />
          {collection.memberCount}
        </span>
      )}
    </>
  )
}

/** The arrow keys go along the tabs for who came by keyboard; after a click they belong to the cards. */
function moveAlongTabs(event: KeyboardEvent<HTMLElement>) {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')]
  const here = tabs.findIndex((tab) => tab === document.activeElement)
  const place = { ArrowRight: here + 1, ArrowLeft: here - 1, Home: 0, End: tabs.length - 1 }[event.key]
  if (isFocusByPointer() || here < 0 || place === undefined) return
  event.preventDefault()
  tabs[(place + tabs.length) % tabs.length]?.focus()
}

/** The collections, of which the chosen one fills the shelf: a row to click, to order by dragging and to drop clips on. */
export function CollectionTabs({ compact = false }: { compact?: boolean }) {
  const collections = useAppStore((state) => state.collections)
  const selectedId = useAppStore((state) => state.selectedCollectionId)
  const select = useAppStore((state) => state.setSelectedCollectionId)
  const { tabs, draggedId, clipTarget, rowHandlers } = useTabDrag(collections)
  const [open, setOpen] = useState<Open | null>(null)
  const close = () => setOpen(null)

  const root = useRef<HTMLDivElement>(null)
  const row = useRef<HTMLDivElement>(null)
  const plus = useRef<HTMLButtonElement>(null)
  const pointer = useRef<HTMLSpanElement>(null)
  const hidden = collections.filter(({ enabled }) => !enabled)

  useSlidingOrder(row, tabs.map(({ id }) => id).join())
  useFadedEnds(row, tabs.map(({ name }) => name).join())
  useEffect(() => (root.current ? bindShelfWheelScroll(root.current, true) : undefined), [])
  useEffect(() => {
    const tab = row.current?.querySelector('[aria-selected="true"]')
    tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [selectedId])

  function openTabMenu(collection: Collection, event: MouseEvent) {
    event.preventDefault()
    const { left, bottom } = event.currentTarget.getBoundingClientRect()
    // From the keyboard the event has no place of its own.
    const byPointer = event.clientX > 0 || event.clientY > 0
    const at = byPointer ? { left: event.clientX, top: event.clientY } : { left, top: bottom }
    setOpen({ what: 'tab-menu', collection, at })
  }

  function pressPlus() {
    if (hidden.length === 0) setOpen({ what: 'new' })
    else setOpen(open?.what === 'plus-menu' ? null : { what: 'plus-menu' })
  }

  const ofTab = open && 'collection' in open ? open : null
  const menuOf = open?.what === 'tab-menu' ? open.collection : null
  return (
    <div ref={root} className={classNames('collection-tabs', compact && 'collection-tabs-compact')}>
      <div
        ref={row}
        className="collection-row"
        role="tablist"
        tabIndex={-1}
        aria-label="Collections"
        onKeyDown={moveAlongTabs}
        {...rowHandlers}
      >
        {tabs.map((collection) => {
          const { id } = collection
          return (
            <button
              key={id}
              type="button"
              role="tab"
              data-slide={id}
              draggable
              aria-selected={id === selectedId}
              tabIndex={id === selectedId ? 0 : -1}
              className={classNames(
                'collection-tab',
                id === draggedId && 'collection-tab-dragged',
                id === clipTarget && 'collection-tab-target',
              )}
              onClick={() => select(id)}
              onContextMenu={(event) => openTabMenu(collection, event)}
            >
              <TabLabel collection={collection} icon={collectionIcon(collection)} />
            </button>
          )
        })}
      </div>
      <IconButton
        ref={plus}
        icon={PlusIcon}
        size="sm"
        label={hidden.length > 0 ? 'New collection / restore hidden tabs' : 'New collection'}
        aria-haspopup={hidden.length > 0 ? 'menu' : 'dialog'}
        aria-expanded={open?.what === 'plus-menu' || open?.what === 'new'}
        onClick={pressPlus}
      />

      {ofTab && <span ref={pointer} className="collection-pointer" style={ofTab.at} />}
      <Menu open={menuOf !== null} onClose={close} opener={pointer} label={menuOf?.name ?? ''} className="tab-menu">
        {menuOf && (
          <>
            <MenuLabel>{menuOf.name}</MenuLabel>
            {isCustom(menuOf) && (
              <MenuItem icon={EditIcon} onClick={() => ofTab && setOpen({ ...ofTab, what: 'rename' })}>
                Rename…
              </MenuItem>
            )}
            {isHideable(menuOf) && (
              <MenuItem icon={EyeOffIcon} onClick={() => (close(), void hideCollection(menuOf))}>
                Hide tab
              </MenuItem>
            )}
            {isCustom(menuOf) && (
              <MenuItem icon={TrashIcon} tone="danger" onClick={() => (close(), void deleteCollection(menuOf))}>
                Delete…
              </MenuItem>
            )}
            {isHideable(menuOf) && (
              <p className="tab-menu-note">
                Hidden tabs can be restored anytime from the + button at the end of the row.
              </p>
            )}
          </>
        )}
      </Menu>
      <Menu
        open={open?.what === 'plus-menu'}
        onClose={close}
        opener={plus}
        align="end"
        label="Collections"
        className="plus-menu"
      >
        <MenuItem icon={PlusIcon} onClick={() => setOpen({ what: 'new' })}>
          New collection…
        </MenuItem>
        <MenuLabel>Hidden tabs — click to restore</MenuLabel>
        {hidden.map((collection) => (
          <MenuItem
            key={collection.id}
            icon={collectionIcon(collection)}
            hint={<EyeIcon size={14} />}
            onClick={() => (close(), void restoreCollection(collection))}
          >
            {collection.name}
          </MenuItem>
        ))}
      </Menu>
      {open?.what === 'new' && (
        <NameEditor
          title="New collection"
          start=""
          opener={plus}
          onClose={close}
          onSave={(name) => void createCollection(name)}
        />
      )}
      {open?.what === 'rename' && (
        <NameEditor
          title={`Rename “${open.collection.name}”`}
          start={open.collection.name}
          opener={pointer}
          onClose={close}
          onSave={(name) => void renameCollection(open.collection, name)}
        />
      )}
    </div>
  )
}
