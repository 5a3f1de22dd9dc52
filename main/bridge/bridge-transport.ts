import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import type { EventPayloads, MessageChannels, RequestChannels } from '../../packages/shared/bridge-members.ts'
import {
  type BridgeLaunch,
  type CoreMessage,
  MOVE_WINDOW,
  SAY,
  type PageMessage,
} from '../../packages/shared/bridge-messages.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { builtPath } from '../../platform/folders.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import { isBackendConfigured, isGoogleSignInConfigured } from '../core/configuration.ts'
import { shownText } from '../core/shown-text.ts'
import { mediaAddress } from './media-route.ts'
import { onSocket, pageOrigin, serverUrl } from './page-server.ts'

const SOCKET_PATH = 'bridge'
/** A page that is being loaded hears a little later what was sent to it meanwhile. */
const MAX_WAITING_EVENTS = 200
/** Settings, selections and pasted texts are small; this only stops a page that has lost its mind. */
const MAX_MESSAGE_BYTES = 256 * 1024 * 1024

/** How the core answers each request; the first argument is the window of the page that asks. */
export type RequestHandlers = {
  [Channel in keyof RequestChannels]: RequestChannels[Channel] extends (...args: infer Args) => Promise<infer Answer>
    ? (asking: DesktopWindow, ...args: Args) => Answer | Promise<Answer>
    : never
}
export type MessageHandlers = {
  [Channel in keyof MessageChannels]: MessageChannels[Channel] extends (...args: infer Args) => void
    ? (asking: DesktopWindow, ...args: Args) => void
    : never
}
type AnyHandler = (asking: DesktopWindow, ...args: never[]) => unknown

interface Admission {
  window: DesktopWindow
  socket?: WebSocket
  waiting: string[]
}

/** The text that pages know how to take apart: channel, kind of error, message. */
function refusal(channel: string, error: unknown): string {
  const name = error instanceof Error ? error.name : 'Error'
  return `Error invoking remote method '${channel}': ${name}: ${shownText(error, String(error))}`
}

function readArguments({ args, absent = [] }: PageMessage): unknown[] {
  const given = [...args]
  for (const place of absent) given[place] = undefined
  return given
}

/** The core's end of the bridge: handlers for what pages ask, and events to the pages. */
export class Bridge {
  readonly #handlers = new Map<string, AnyHandler>()
  /** By the secret that each window's page was given. */
  readonly #admissions = new Map<string, Admission>()
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES })

  constructor(readonly platform: string) {
    this.#handlers.set(MOVE_WINDOW, (asking) => asking.beginMove())
    this.#handlers.set(SAY, (asking, text) => asking.say(String(text)))
    onSocket((request, socket, head) => this.#accept(request, socket, head))
  }

  /** Answers a request from now on; a later handler replaces an earlier one. */
  handle<Channel extends keyof RequestChannels>(channel: Channel, handler: RequestHandlers[Channel]): void {
    this.#handlers.set(channel, handler as AnyHandler)
  }

  /** Takes a message that wants no answer. */
  onMessage<Channel extends keyof MessageChannels>(channel: Channel, handler: MessageHandlers[Channel]): void {
    this.#handlers.set(channel, handler as AnyHandler)
  }

  /** Sends an event to one window's page; to none when there is no window. */
  send<Channel extends keyof EventPayloads>(
    window: DesktopWindow | undefined | null,
    channel: Channel,
    ...[payload]: EventPayloads[Channel] extends undefined ? [] : [payload: EventPayloads[Channel]]
  ): void {
    for (const admission of this.#admissions.values())
      if (admission.window === window) this.#send(admission, { channel, payload })
  }

  /** Sends an event to the page of every open window. */
  sendAll<Channel extends keyof EventPayloads>(
    channel: Channel,
    ...[payload]: EventPayloads[Channel] extends undefined ? [] : [payload: EventPayloads[Channel]]
  ): void {
    for (const admission of this.#admissions.values()) this.#send(admission, { channel, payload })
  }

  /** Gives the window's page the bridge object. To be called before it loads. */
  admit(window: DesktopWindow): void {
    const secret = randomBytes(32).toString('hex')
    this.#admissions.set(secret, { window, waiting: [] })
    window.on('closed', () => {
      this.#admissions.get(secret)?.socket?.close()
      this.#admissions.delete(secret)
    })
    const base = serverUrl ?? 'http://localhost/'
    const launch: BridgeLaunch = {
      origin: pageOrigin() ?? '',
      address: `${base.replace('http', 'ws')}${SOCKET_PATH}/${secret}`,
      platform: this.platform,
      windowKind: window.kind === 'settings' ? 'settings' : 'overlay',
      windowMaterial: window.material,
      hasAccounts: isBackendConfigured,
      hasGoogleSignIn: isGoogleSignInConfigured,
      mediaAddress: mediaAddress(),
    }
    void window.setPageScript(pageScript(launch))
  }

  #accept(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const [, path, secret = ''] = (request.url ?? '').split('/')
    const admission = path === SOCKET_PATH ? this.#admissions.get(secret) : undefined
    if (!admission || request.headers.origin !== pageOrigin()) {
      // Any program and web page can knock here, and be gone or stay silent when the answer comes.
      socket.on('error', () => {})
      socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n', () => socket.destroy())
      return
    }
    this.#sockets.handleUpgrade(request, socket, head, (accepted) => this.#connect(admission, accepted))
  }

  #connect(admission: Admission, socket: WebSocket): void {
    // A page that was loaded again comes with a new socket.
    admission.socket?.close()
    admission.socket = socket
    socket.on('message', (text: Buffer) => void this.#carryOut(admission.window, socket, String(text)))
    socket.on('error', () => {})
    socket.on('close', () => {
      if (admission.socket === socket) admission.socket = undefined
    })
    for (const text of admission.waiting.splice(0)) socket.send(text)
  }

  async #carryOut(window: DesktopWindow, socket: WebSocket, text: string): Promise<void> {
    let message: PageMessage
    try {
      message = JSON.parse(text) as PageMessage
      if (typeof message?.channel !== 'string') return
    } catch {
      return // No page of ours sends this, and there is nobody to answer.
    }
    const { id, channel } = message
    let answer: CoreMessage
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      answer = { id, value: await handler(window, ...(readArguments(message) as never[])) }
    } catch (error) {
      answer = { id, error: refusal(channel, error) }
      if (id === 0) console.error(`[bridge] ${answer.error}`)
    }
    if (id !== 0 && socket.readyState === socket.OPEN) socket.send(JSON.stringify(answer))
  }

  #send({ socket, waiting }: Admission, event: CoreMessage): void {
    const text = JSON.stringify(event)
    if (socket) socket.send(text)
    else if (waiting.push(text) > MAX_WAITING_EVENTS) waiting.shift()
  }
}

/** The script sees what it is launched with as a constant of its own, which the page's other scripts cannot name. */
function pageScript(launch: BridgeLaunch): string {
  return `{ const vellumateLaunch = ${JSON.stringify(launch)};\n${readFileSync(builtPath('bridge-script.js'), 'utf8')}\n}`
}

/** Every window made from now on, popups aside, gets the bridge. */
export function startBridge({ app, windows }: Pick<Desktop, 'app' | 'windows'>): Bridge {
  const bridge = new Bridge(app.info.platform)
  windows.on('window-created', (window) => {
    if (window.kind !== 'popup') bridge.admit(window)
  })
  return bridge
}
