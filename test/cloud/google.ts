import { createHash, randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { providerToken } from './accounts.ts'

/** Google's pages for choosing an account: any address will do. */
export class GooglePages {
  readonly #codes = new Map<string, { email: string; challenge: string; redirectUri: string }>()

  async answer(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    if (url.pathname === '/google/tokens') return this.#exchange(new URLSearchParams(await text(request)), response)
    const { email, redirect_uri: redirectUri = '', ...asked } = Object.fromEntries(url.searchParams)
    if (!email) return void response.setHeader('content-type', 'text/html').end(accountForm(url.searchParams))
    const code = randomBytes(8).toString('hex')
    this.#codes.set(code, { email, challenge: asked.code_challenge ?? '', redirectUri })
    const back = new URLSearchParams({ code, state: asked.state ?? '' })
    response.writeHead(302, { location: `${redirectUri}?${back}` }).end()
  }

  #exchange(form: URLSearchParams, response: ServerResponse): void {
    const known = this.#codes.get(form.get('code') ?? '')
    this.#codes.delete(form.get('code') ?? '')
    const proof = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url')
    response.setHeader('content-type', 'application/json')
    if (known?.challenge !== proof || known.redirectUri !== form.get('redirect_uri'))
      return void response.writeHead(400).end('{"error":"invalid_grant"}')
    const { email } = known
    const idToken = providerToken({ sub: `google-${email}`, email, name: email.split('@')[0] })
    response.end(JSON.stringify({ id_token: idToken, access_token: 'stand-in', expires_in: 3600 }))
  }
}

function accountForm(asked: URLSearchParams): string {
  const escape = (value: string) => value.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;')
  const kept = [...asked].map(
    ([name, value]) => `<input type="hidden" name="${escape(name)}" value="${escape(value)}">`,
  )
  return `<!doctype html><title>Choose an account</title><h1>A stand-in for Google</h1>
<form>${kept.join('')}<label>E-mail <input name="email" type="email" required autofocus></label><button>Sign in</button></form>`
}
