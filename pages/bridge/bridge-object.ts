import { BRIDGE_MEMBERS, type BridgeMember } from '../../packages/shared/bridge-members.ts'
import type { BridgeLaunch } from '../../packages/shared/bridge-messages.ts'
import type { VellumateAPI } from '../../packages/shared/vellumate-api.ts'
import type { BridgeConnection } from './bridge-connection.ts'

type Line = Pick<BridgeConnection, 'ask' | 'tell' | 'listen'>

/** The one event whose payload is reshaped: older senders give the reason alone. */
const asRecord = (payload: unknown) => (typeof payload === 'string' ? { reason: payload } : payload)

function buildMember(line: Line, { kind, channel }: BridgeMember): (...args: never[]) => unknown {
  if (kind === 'ask') return (...args) => line.ask(channel, args)
  if (kind === 'tell') return (...args) => line.tell(channel, args)
  const shape = channel === 'sync:skipped' ? asRecord : (payload: unknown) => payload
  return (listener: (payload: unknown) => void) => line.listen(channel, (payload) => listener(shape(payload)))
}

/** Builds the object that pages call the core through; dotted namespaces become nested ones. */
export function buildBridgeObject(line: Line, launch: BridgeLaunch): VellumateAPI {
  const bridge: Record<string, Record<string, unknown>> = {}
  for (const [path, members] of Object.entries(BRIDGE_MEMBERS)) {
    const [outer = '', inner] = path.split('.')
    const space: Record<string, unknown> = {}
    for (const [name, member] of Object.entries<BridgeMember>(members)) space[name] = buildMember(line, member)
    if (inner) bridge[outer]![inner] = space
    else bridge[outer] = space
  }
  const { platform, windowKind, windowMaterial, hasAccounts, hasGoogleSignIn } = launch
  Object.assign(bridge.app!, { platform, windowKind, windowMaterial, hasAccounts, hasGoogleSignIn })
  return bridge as unknown as VellumateAPI
}
