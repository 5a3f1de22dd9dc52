import type { ClipKind } from '../../../packages/shared/clip.ts'
import {
  BracesIcon,
  ChatIcon,
  CommitIcon,
  FileCodeIcon,
  FileTextIcon,
  LinkIcon,
  MailIcon,
  ReceiptIcon,
  TerminalIcon,
  type Icon,
} from '../../ui/icons.tsx'

/** What the shelf can be narrowed to, in menu order; plain text is no choice, being nearly everything. */
export const KIND_OPTIONS: readonly { kind: ClipKind; label: string; icon: Icon }[] = [
  { kind: 'email', label: 'Emails', icon: MailIcon },
  { kind: 'chat', label: 'Chats', icon: ChatIcon },
  { kind: 'receipt', label: 'Receipts', icon: ReceiptIcon },
  { kind: 'code', label: 'Code', icon: FileCodeIcon },
  { kind: 'url', label: 'Links', icon: LinkIcon },
  { kind: 'json', label: 'JSON', icon: BracesIcon },
  { kind: 'markdown', label: 'Markdown', icon: FileTextIcon },
  { kind: 'log', label: 'Logs', icon: TerminalIcon },
  { kind: 'commit', label: 'Commits', icon: CommitIcon },
]
