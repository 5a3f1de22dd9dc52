/** Links, people and boards belong to an account; these are the answers to somebody who has none. */
import type { RequestHandlers } from './bridge-transport.ts'

const unavailable = () => ({ ok: false, error: 'Sharing is not available yet.' }) as const
const signIn = (error: string) => () => ({ ok: false, reason: 'signin', error }) as const
const nobody = () => []
const isTrue = () => true as const

const refuseBoards = (): never => {
  throw new Error('Sign in to use shared boards.')
}
const boardsUnavailable = () => ({ ok: false, error: 'Sign in to use shared boards.' }) as const

export const sharingHandlers = {
  'shareLinks:create': signIn('Sign in to create share links.'),
  'shareLinks:list': signIn('Sign in to see your shared links.'),
  'shareLinks:revoke': signIn('Sign in first.'),

  'share:lookup': () => ({ ...unavailable(), user: null }),
  'share:people': nobody,
  'share:members': nobody,
  'share:sendToInbox': unavailable,
  'share:toCollection': unavailable,
  'share:createCollection': unavailable,
  'share:addMember': unavailable,
  'share:removeMember': unavailable,
  'share:keep': () => null,

  'team:create': refuseBoards,
  'team:join': refuseBoards,
  'team:list': refuseBoards,
  'team:members': refuseBoards,
  'team:leave': refuseBoards,
  'team:shareClip': boardsUnavailable,
  'team:shareSnippet': boardsUnavailable,
  'team:deleteClip': refuseBoards,
  'team:listen': refuseBoards,
  'team:stopListen': isTrue,
  'team:board:create': refuseBoards,
  'team:board:delete': refuseBoards,
  'team:board:addItem': boardsUnavailable,
  'team:board:addText': boardsUnavailable,
  'team:board:move': refuseBoards,
  'team:board:removeItem': refuseBoards,
  'team:board:listen': refuseBoards,
  'team:board:stopListen': isTrue,
  'team:board:setCursor': refuseBoards,
  'team:board:removeCursor': refuseBoards,
  'team:board:cursors:listen': refuseBoards,
  'team:board:cursors:stop': isTrue,
  'team:boards:listen': refuseBoards,
  'team:boards:stopListen': isTrue,
} satisfies Partial<RequestHandlers>
