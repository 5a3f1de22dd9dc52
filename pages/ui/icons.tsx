import type { ReactNode, SVGProps } from 'react'

export interface IconProps extends Omit<SVGProps<SVGSVGElement>, 'children' | 'fill'> {
  size?: number
  /** Fills the shape: for things that are on, such as a pinned clip's pin. */
  filled?: boolean
}

export type Icon = (props: IconProps) => ReactNode

/**
 * One set on a grid of 24 units: lines of 1.75 units with round ends, 3 units free at each edge.
 * Icons are decoration: the control round them carries the name.
 */
function icon(...paths: string[]): Icon {
  return function Glyph({ size = 16, filled = false, ...rest }) {
    return (
      <svg
        width={size}
        height={size}
        viewBox="0 0 24 24"
        fill={filled ? 'currentColor' : 'none'}
        stroke="currentColor"
        strokeWidth={1.75}
        strokeLinecap="round"
        strokeLinejoin="round"
        aria-hidden="true"
        focusable="false"
        {...rest}
      >
        {paths.map((path) => (
          <path key={path} d={path} />
        ))}
      </svg>
    )
  }
}

const circle = (x: number, y: number, r: number) =>
  `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`
const box = (x: number, y: number, width: number, height: number, r: number) =>
  `M${x + r} ${y}h${width - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${height - 2 * r}a${r} ${r} 0 0 1 ${-r} ${r}h${2 * r - width}a${r} ${r} 0 0 1 ${-r} ${-r}v${2 * r - height}a${r} ${r} 0 0 1 ${r} ${-r}z`
const dot = (x: number, y: number) => `M${x} ${y}h.01`

// Signs and arrows
export const CloseIcon = icon('M6 6l12 12', 'M18 6L6 18')
export const CheckIcon = icon('M5 12.5l4.5 4.5L19 7.5')
export const PlusIcon = icon('M12 5v14', 'M5 12h14')
export const ChevronDownIcon = icon('M6.5 9.5L12 15l5.5-5.5')
export const ChevronUpIcon = icon('M6.5 14.5L12 9l5.5 5.5')
export const ChevronLeftIcon = icon('M14.5 6.5L9 12l5.5 5.5')
export const ChevronRightIcon = icon('M9.5 6.5L15 12l-5.5 5.5')
export const ArrowRightIcon = icon('M5 12h14', 'M13 6l6 6-6 6')
export const ArrowUpIcon = icon('M12 19V5', 'M6 11l6-6 6 6')
export const ArrowDownIcon = icon('M12 5v14', 'M6 13l6 6 6-6')
export const OpenOutsideIcon = icon(
  'M14 4h6v6',
  'M20 4l-9 9',
  'M18 14v4a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2h4',
)
export const RefreshIcon = icon(
  'M20 5v5h-5',
  'M4 19v-5h5',
  'M5.5 9a7.2 7.2 0 0 1 12.6-2.2L20 10',
  'M18.5 15a7.2 7.2 0 0 1-12.6 2.2L4 14',
)
export const UndoIcon = icon('M8.5 4.5L4 9l4.5 4.5', 'M4 9h10a6 6 0 0 1 0 12h-3')
export const GripIcon = icon(dot(9, 6), dot(15, 6), dot(9, 12), dot(15, 12), dot(9, 18), dot(15, 18))
export const InfoIcon = icon(circle(12, 12, 8.5), 'M12 11v5', dot(12, 8))
export const HelpIcon = icon(circle(12, 12, 8.5), 'M9.6 9.4a2.5 2.5 0 1 1 3.7 2.3c-.9.5-1.3 1-1.3 1.9', dot(12, 16.6))
export const WarningIcon = icon(
  'M10.3 4.6L3 17.4A2 2 0 0 0 4.7 20.4h14.6a2 2 0 0 0 1.7-3L13.7 4.6a2 2 0 0 0-3.4 0z',
  'M12 9.5v4.2',
  dot(12, 17),
)

// Doing
export const SearchIcon = icon(circle(10.8, 10.8, 6.8), 'M20.2 20.2l-4.5-4.5')
export const SettingsIcon = icon(
  'M10.3 3.6h3.4l.5 2.5 1.7 1 2.5-.8 1.7 2.9-2 1.8v2l2 1.8-1.7 2.9-2.5-.8-1.7 1-.5 2.5h-3.4l-.5-2.5-1.7-1-2.5.8-1.7-2.9 2-1.8v-2l-2-1.8 1.7-2.9 2.5.8 1.7-1z',
  circle(12, 12, 2.7),
)
export const FilterIcon = icon('M4 6h16', 'M7 12h10', 'M10 18h4')
export const CopyIcon = icon(
  box(8.5, 8.5, 12, 12, 2.4),
  'M5.6 15.5H5a1.9 1.9 0 0 1-1.9-1.9V5A1.9 1.9 0 0 1 5 3.1h8.6A1.9 1.9 0 0 1 15.5 5v.6',
)
export const ClipboardIcon = icon(box(5, 4.6, 14, 16.4, 2.4), box(9, 2.8, 6, 3.8, 1.3))
export const ClipboardCheckIcon = icon(
  box(5, 4.6, 14, 16.4, 2.4),
  box(9, 2.8, 6, 3.8, 1.3),
  'M8.8 13.8l2.2 2.2 4.2-4.4',
)
export const PinIcon = icon('M9 3.6h6l-.7 6 3.2 3.2v1.7h-11v-1.7l3.2-3.2z', 'M12 14.5v6')
export const StarIcon = icon('M12 3.6l2.6 5.3 5.8.8-4.2 4.1 1 5.8-5.2-2.7-5.2 2.7 1-5.8-4.2-4.1 5.8-.8z')
export const TrashIcon = icon(
  'M4.5 6.5h15',
  'M9 6.5V4.9a1.4 1.4 0 0 1 1.4-1.4h3.2A1.4 1.4 0 0 1 15 4.9v1.6',
  'M6.3 6.5l.8 12a2 2 0 0 0 2 1.9h5.8a2 2 0 0 0 2-1.9l.8-12',
  'M10 10.8v5.4',
  'M14 10.8v5.4',
)
export const EditIcon = icon('M4 20l.9-4L15.8 5.1a2.2 2.2 0 0 1 3.1 3.1L8 19.1z', 'M13.8 7.1l3.1 3.1')
export const DownloadIcon = icon('M12 4v11', 'M7.5 10.8L12 15.3l4.5-4.5', 'M4.5 20h15')
export const ShareIcon = icon(
  circle(17.5, 5.8, 2.6),
  circle(6.5, 12, 2.6),
  circle(17.5, 18.2, 2.6),
  'M8.8 10.7l6.4-3.6',
  'M8.8 13.3l6.4 3.6',
)
export const UploadIcon = icon('M12 15.3V4.3', 'M7.5 8.8L12 4.3l4.5 4.5', 'M4.5 20h15')
export const PlayIcon = icon('M8 5.2v13.6a.7.7 0 0 0 1.1.6l10.3-6.8a.7.7 0 0 0 0-1.2L9.1 4.6a.7.7 0 0 0-1.1.6z')
export const PauseIcon = icon('M8.5 5v14', 'M15.5 5v14')
export const EyeIcon = icon('M2.8 12S6 5.8 12 5.8 21.2 12 21.2 12 18 18.2 12 18.2 2.8 12 2.8 12z', circle(12, 12, 2.8))
export const EyeOffIcon = icon(
  'M4 4l16 16',
  'M9.9 6.1A8.6 8.6 0 0 1 12 5.8c6 0 9.2 6.2 9.2 6.2a16 16 0 0 1-2.7 3.5',
  'M6.3 7.7A15.5 15.5 0 0 0 2.8 12s3.2 6.2 9.2 6.2a8.8 8.8 0 0 0 4-.95',
  'M10 10.1a2.8 2.8 0 0 0 3.9 3.9',
)
export const SparklesIcon = icon(
  'M10.5 4.5l1.7 4.8 4.8 1.7-4.8 1.7-1.7 4.8-1.7-4.8L4 11l4.8-1.7z',
  'M18.5 15.5v4.5',
  'M16.25 17.75h4.5',
  'M18.5 3.5v3',
  'M17 5h3',
)
export const QueueIcon = icon(
  'M9.5 6.5H20',
  'M9.5 12H20',
  'M9.5 17.5H20',
  'M4 5.3l1.3-.8v4',
  'M3.9 15.8c.9-1 2.5-.4 2 .8-.3.8-1.4 1.3-2 2.4h2.3',
)
export const KeyboardIcon = icon(
  box(2.8, 6, 18.4, 12, 2.2),
  dot(6.8, 10),
  dot(10.3, 10),
  dot(13.7, 10),
  dot(17.2, 10),
  'M8 14.2h8',
)
export const SnippetIcon = icon('M13 3.5L5 13.5h6l-1 7 8-10h-6z')

// Things on the clipboard
export const LayersIcon = icon(
  'M12 3.5l8.5 4.5-8.5 4.5L3.5 8z',
  'M3.5 12.2l8.5 4.5 8.5-4.5',
  'M3.5 16.3l8.5 4.5 8.5-4.5',
)
export const TextIcon = icon('M5 7.5V5h14v2.5', 'M12 5v14', 'M9 19h6')
export const ImageIcon = icon(box(3.5, 4.5, 17, 15, 2.4), circle(8.8, 9.6, 1.5), 'M20.5 15.5l-4.3-4.3L7 19.5')
export const FilmIcon = icon(
  box(3.5, 4.5, 17, 15, 2.4),
  'M8 4.5v15',
  'M16 4.5v15',
  'M3.5 12h17',
  'M3.5 8.25H8',
  'M3.5 15.75H8',
  'M16 8.25h4.5',
  'M16 15.75h4.5',
)
export const CodeIcon = icon('M8.5 7L3.5 12l5 5', 'M15.5 7l5 5-5 5')
export const BracesIcon = icon(
  'M9 4H8a2.5 2.5 0 0 0-2.5 2.5v2.3c0 1.6-.8 2.7-2 3.2 1.2.5 2 1.6 2 3.2v2.3A2.5 2.5 0 0 0 8 20h1',
  'M15 4h1a2.5 2.5 0 0 1 2.5 2.5v2.3c0 1.6.8 2.7 2 3.2-1.2.5-2 1.6-2 3.2v2.3A2.5 2.5 0 0 1 16 20h-1',
)
export const LinkIcon = icon(
  'M10 13.8a4.2 4.2 0 0 0 6 .1l3-3a4.3 4.3 0 0 0-6-6l-1.4 1.3',
  'M14 10.2a4.2 4.2 0 0 0-6-.1l-3 3a4.3 4.3 0 0 0 6 6l1.4-1.3',
)
export const PaperclipIcon = icon(
  'M19.6 11.3l-7.9 7.9a4.9 4.9 0 0 1-6.9-6.9l8.3-8.3a3.3 3.3 0 0 1 4.6 4.6l-8.2 8.2a1.6 1.6 0 0 1-2.3-2.3l7.3-7.3',
)
export const ScissorsIcon = icon(circle(6.3, 6.8, 2.7), circle(6.3, 17.2, 2.7), 'M8.6 8.3L20 17.5', 'M8.6 15.7L20 6.5')
export const QrCodeIcon = icon(
  box(4, 4, 6, 6, 1.2),
  box(14, 4, 6, 6, 1.2),
  box(4, 14, 6, 6, 1.2),
  'M14 14h2.5v2.5',
  'M20 14v2.5',
  'M14 20h1.5',
  'M19 20h1',
)
const SHEET = 'M13.5 3.3H7.2a2 2 0 0 0-2 2v13.4a2 2 0 0 0 2 2h9.6a2 2 0 0 0 2-2V8.6z'
const FOLD = 'M13.5 3.3v5.3h5.3'
export const FileIcon = icon(SHEET, FOLD)
export const FileTextIcon = icon(SHEET, FOLD, 'M8.8 12.8h6.4', 'M8.8 16.3h4.2')
export const FileCodeIcon = icon(SHEET, FOLD, 'M10.2 12.3l-2 2.2 2 2.2', 'M13.8 12.3l2 2.2-2 2.2')
export const FolderIcon = icon(
  'M3.5 7.2a2 2 0 0 1 2-2h4.1l2.2 2.6h6.7a2 2 0 0 1 2 2v7a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2z',
)
export const ArchiveIcon = icon(box(3.5, 4.5, 17, 4.5, 1.2), 'M5 9v8.5a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9', 'M10 13h4')
export const MusicIcon = icon(circle(6.8, 17.3, 2.6), circle(16.8, 15.3, 2.6), 'M9.4 17.3V6.5l10-2v10.8')
export const PaletteIcon = icon(
  'M12 3.5a8.5 8.5 0 1 0 0 17c1.5 0 2-1 1.6-2.1-.5-1.4.2-2.7 1.9-2.7h1.8a3.2 3.2 0 0 0 3.2-3.2c0-5-3.8-9-8.5-9z',
  dot(7.8, 12.3),
  dot(9.3, 8.3),
  dot(13.7, 7.2),
  dot(17, 10),
)
export const SwatchesIcon = icon(
  'M4 5.5A1.5 1.5 0 0 1 5.5 4H9a1.5 1.5 0 0 1 1.5 1.5v11.25a3.25 3.25 0 0 1-6.5 0z',
  'M10.5 8.7l2.7-2.7a1.5 1.5 0 0 1 2.1 0l2.5 2.5a1.5 1.5 0 0 1 0 2.1L10 18.8',
  'M15.8 13H18.5a1.5 1.5 0 0 1 1.5 1.5V18a1.5 1.5 0 0 1-1.5 1.5H7.3',
  dot(7.25, 16.75),
)
export const TerminalIcon = icon(box(3.5, 4.5, 17, 15, 2.4), 'M7.3 9.3l2.7 2.7-2.7 2.7', 'M12.5 15h4')
export const CommitIcon = icon(circle(12, 12, 3.3), 'M3.5 12h5.2', 'M15.3 12h5.2')
export const ReceiptIcon = icon(
  'M6 3.5v17l2-1.3 2 1.3 2-1.3 2 1.3 2-1.3 2 1.3v-17l-2 1.3-2-1.3-2 1.3-2-1.3-2 1.3z',
  'M9.3 9.5h5.4',
  'M9.3 13.3h5.4',
)
export const MailIcon = icon(box(3.2, 5, 17.6, 14, 2.4), 'M4 7.3l8 5.7 8-5.7')
export const ChatIcon = icon(
  'M20.5 11.5c0 4.1-3.8 7.3-8.5 7.3-1 0-2-.1-2.9-.4L4.5 20.2l1.3-3.7a6.9 6.9 0 0 1-2.3-5c0-4.1 3.8-7.3 8.5-7.3s8.5 3.2 8.5 7.3z',
)
export const MapPinIcon = icon('M12 20.8s7-6 7-11.2a7 7 0 0 0-14 0c0 5.2 7 11.2 7 11.2z', circle(12, 9.6, 2.5))
export const GlobeIcon = icon(
  circle(12, 12, 8.5),
  'M3.5 12h17',
  'M12 3.5c2.4 2.4 3.6 5.2 3.6 8.5s-1.2 6.1-3.6 8.5c-2.4-2.4-3.6-5.2-3.6-8.5s1.2-6.1 3.6-8.5z',
)
export const LanguageIcon = icon(
  'M4 6.5h9',
  'M8.5 4.5v2',
  'M11 6.5c-.8 3.5-3.3 6.3-6.5 7.7',
  'M6.3 9.5c1 2 2.7 3.7 4.7 4.7',
  'M12.5 20l3.9-9 3.9 9',
  'M13.9 17h5',
)

// Machines, people, safety
export const LaptopIcon = icon(box(5, 5, 14, 10.5, 1.8), 'M2.8 18.8h18.4')
export const DesktopIcon = icon(box(3.3, 4.3, 17.4, 12, 2), 'M12 16.3v3.5', 'M8.3 19.8h7.4')
export const MobileIcon = icon(box(7, 2.8, 10, 18.4, 2.4), 'M11 17.8h2')
export const DevicesIcon = icon(
  'M17.5 8V6.3A1.8 1.8 0 0 0 15.7 4.5H5.3a1.8 1.8 0 0 0-1.8 1.8v7.4a1.8 1.8 0 0 0 1.8 1.8h6.2',
  'M8 19.2h3.5',
  box(14.5, 10.5, 6.5, 10, 1.6),
)
export const AppWindowIcon = icon(box(3.5, 4.5, 17, 15, 2.4), 'M3.5 9h17', dot(6.6, 6.8), dot(9.2, 6.8))
export const CloudIcon = icon('M7 18.5h10a4 4 0 0 0 .8-7.9 5.9 5.9 0 0 0-11.4-1.2A4.6 4.6 0 0 0 7 18.5z')
export const UserIcon = icon(circle(12, 8.3, 3.8), 'M4.8 20c.5-3.7 3.4-5.8 7.2-5.8s6.7 2.1 7.2 5.8')
export const ContactIcon = icon(
  box(3.2, 5, 17.6, 14, 2.4),
  circle(8.9, 10.4, 1.9),
  'M5.9 15.6c.3-1.6 1.5-2.5 3-2.5s2.7.9 3 2.5',
  'M14.6 10h3.2',
  'M14.6 13.6h3.2',
)
export const UsersIcon = icon(
  circle(9, 8.8, 3.3),
  'M3 19.5c.4-3.2 2.8-5 6-5s5.6 1.8 6 5',
  'M15.5 5.7a3.3 3.3 0 0 1 0 6.2',
  'M17.5 14.8c2 .6 3.3 2.2 3.5 4.7',
)
export const UserPlusIcon = icon(
  circle(10, 8.3, 3.6),
  'M3.2 19.8c.5-3.5 3.2-5.5 6.8-5.5 1.5 0 2.8.3 3.9 1',
  'M18 14.5v6',
  'M15 17.5h6',
)
export const SignOutIcon = icon(
  'M14 4.5H6.5a2 2 0 0 0-2 2v11a2 2 0 0 0 2 2H14',
  'M10 12h10.5',
  'M17 8.5l3.5 3.5-3.5 3.5',
)
export const LockIcon = icon(box(5, 10.5, 14, 9.8, 2.3), 'M8 10.5V8a4 4 0 0 1 8 0v2.5')
export const KeyIcon = icon(circle(8, 15.5, 4), 'M11 12.7l8.5-8.5', 'M16 7.7l2.7 2.7')
export const ShieldIcon = icon('M12 3.3l7 2.7v5.5c0 4.4-2.9 7.7-7 9.2-4.1-1.5-7-4.8-7-9.2V6z')
export const ShieldCheckIcon = icon(
  'M12 3.3l7 2.7v5.5c0 4.4-2.9 7.7-7 9.2-4.1-1.5-7-4.8-7-9.2V6z',
  'M8.8 12l2.3 2.3 4.2-4.3',
)
export const BellIcon = icon(
  'M6.3 10a5.7 5.7 0 0 1 11.4 0c0 4.7 1.8 6.5 1.8 6.5h-15s1.8-1.8 1.8-6.5z',
  'M10 19.8a2.2 2.2 0 0 0 4 0',
)
export const ClockIcon = icon(circle(12, 12, 8.5), 'M12 7.3V12l3.2 2')
export const HistoryIcon = icon('M4.2 5v4.2h4.2', 'M4.5 9.2a8.2 8.2 0 1 1-.7 3.8', 'M12 7.8V12l3 1.8')
export const SunIcon = icon(
  circle(12, 12, 3.8),
  'M12 3.2v1.9',
  'M12 18.9v1.9',
  'M3.2 12h1.9',
  'M18.9 12h1.9',
  'M5.8 5.8l1.3 1.3',
  'M16.9 16.9l1.3 1.3',
  'M5.8 18.2l1.3-1.3',
  'M16.9 7.1l1.3-1.3',
)
export const MoonIcon = icon('M20 14.2A8.3 8.3 0 0 1 9.8 4a8.3 8.3 0 1 0 10.2 10.2z')
export const DatabaseIcon = icon(
  'M4.5 6.5c0-1.7 3.4-3 7.5-3s7.5 1.3 7.5 3-3.4 3-7.5 3-7.5-1.3-7.5-3z',
  'M4.5 6.5v11c0 1.7 3.4 3 7.5 3s7.5-1.3 7.5-3v-11',
  'M4.5 12c0 1.7 3.4 3 7.5 3s7.5-1.3 7.5-3',
)
export const SoundIcon = icon(
  'M4 9.5v5h3.5L12 18.5v-13L7.5 9.5z',
  'M15.5 9a4.2 4.2 0 0 1 0 6',
  'M18 6.5a7.8 7.8 0 0 1 0 11',
)

// Ways of working
export const CursorIcon = icon('M5.5 4.5l13 5.2-5.6 2.2-2.2 5.6z', 'M13.5 13.5l5 5')
export const EnterKeyIcon = icon('M19.5 5.5V12a2.5 2.5 0 0 1-2.5 2.5H5', 'M9 10l-4.5 4.5L9 19')
export const SeparatorIcon = icon('M5 5.5h14', 'M5 18.5h14', 'M4 12h2.5', 'M10.75 12h2.5', 'M17.5 12H20')
export const ResizeIcon = icon('M14 4.5h5.5V10', 'M19.5 4.5l-6 6', 'M10 19.5H4.5V14', 'M4.5 19.5l6-6')
export const ShelfIcon = icon(box(3.5, 4.5, 17, 15, 2.4), 'M3.5 14h17', 'M9.2 14v5.5', 'M14.8 14v5.5')
export const PowerIcon = icon('M12 3.5v8', 'M7.3 6.4a7.7 7.7 0 1 0 9.4 0')
export const ChartIcon = icon('M4.5 19.5h15', 'M7.5 16v-4', 'M12 16V6.5', 'M16.5 16V9.5')
export const BulbIcon = icon(
  'M9.3 16.5c0-1.7-2.8-2.9-2.8-6.4a5.5 5.5 0 0 1 11 0c0 3.5-2.8 4.7-2.8 6.4z',
  'M9.8 19.8h4.4',
)
