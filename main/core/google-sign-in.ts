import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { CLOUD_STAND_IN, GOOGLE_CLIENT_ID, GOOGLE_CLIENT_SECRET, googleAddresses } from './configuration.ts'

/** Who has closed the browser's page will not come back to it. */
const PATIENCE_MS = 2 * 60_000
const ANSWER_LIMIT_MS = 30_000

/** Pages know by these words that the user gave up, which is no failure to show. */
const gaveUp = () => new Error('popup-closed-by-user')

interface GoogleTokens {
  idToken: string
  accessToken: string
}

interface GoogleClient {
  id: string
  secret: string
  consent: string
  tokens: string
}
const CLIENT: GoogleClient = {
  id: GOOGLE_CLIENT_ID,
  secret: GOOGLE_CLIENT_SECRET,
  ...googleAddresses(CLOUD_STAND_IN),
}

let giveUpEarlier = () => {}

/**
 * Lets the user choose a Google account in the system's browser, which then calls back to a port that only this
 * computer reaches. A second call starts over.
 */
export async function getGoogleTokens(
  openBrowser: (url: string) => Promise<void>,
  client = CLIENT,
  patienceMs = PATIENCE_MS,
): Promise<GoogleTokens> {
  if (!client.id) throw new Error('Signing in with Google is not set up here.')
  giveUpEarlier()
  const state = randomBytes(24).toString('base64url')
  const verifier = randomBytes(48).toString('base64url')

  let settle: (outcome: { code: string } | Error) => void = () => {}
  const answered = new Promise<{ code: string } | Error>((resolve) => (settle = resolve))
  giveUpEarlier = () => settle(gaveUp())
  const timer = setTimeout(giveUpEarlier, patienceMs)
  const server = createServer((request, response) => {
    const [path, query] = (request.url ?? '').split('?')
    const answer = new URLSearchParams(query)
    // Any page of the browser can call this port, but only the one that was opened knows the state.
    if (path !== '/' || answer.get('state') !== state) return void response.writeHead(404).end()
    const code = answer.get('code')
    if (code) tell(response, 'You’re signed in', 'You can close this page and go back to Vellumate.')
    else tell(response, 'Nobody was signed in', 'You can close this page and try again in Vellumate.')
    settle(code ? { code } : gaveUp())
  })
  try {
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const question = new URLSearchParams({
      client_id: client.id,
      redirect_uri: redirectUri,
      response_type: 'code',
      scope: 'openid email profile',
      state,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      prompt: 'select_account',
    })
    await openBrowser(`${client.consent}?${question}`)
    const outcome = await answered
    if (outcome instanceof Error) throw outcome
    return await exchange(outcome.code, verifier, redirectUri, client)
  } finally {
    clearTimeout(timer)
    server.close()
  }
}

async function exchange(
  code: string,
  verifier: string,
  redirectUri: string,
  client: GoogleClient,
): Promise<GoogleTokens> {
  const response = await fetch(client.tokens, {
    method: 'POST',
    body: new URLSearchParams({
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      redirect_uri: redirectUri,
      client_id: client.id,
      ...(client.secret && { client_secret: client.secret }),
    }),
    signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
  }).catch((cause: unknown) => {
    throw new Error('Google can’t be reached. Check your connection and try again.', { cause })
  })
  const answer = (await response.json().catch(() => null)) as { id_token?: string; access_token?: string } | null
  if (!response.ok || !answer?.id_token) throw new Error('Google did not finish the sign-in. Try again.')
  return { idToken: answer.id_token, accessToken: answer.access_token ?? '' }
}

function tell(response: ServerResponse, title: string, text: string): void {
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.setHeader('connection', 'close')
  response.end(`<!doctype html><html lang="en"><meta charset="utf-8"><title>${title}</title>
<style>:root{color-scheme:light dark}body{font:16px/1.5 system-ui,sans-serif;text-align:center;margin:20vh 1rem}</style>
<h1>${title}</h1><p>${text}</p></html>`)
}
