import { randomBytes } from 'node:crypto'

export interface Account {
  uid: string
  email: string
  /** Null for an account that signs in with a provider only. */
  password: string | null
  displayName?: string
  photoUrl?: string
  providers: { providerId: string; rawId: string; email: string }[]
}

/** The service's way to refuse: status 400 with a word in capitals. */
export class IdentityRefusal extends Error {}

const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
const makeToken = (claims: object) => `${part({ alg: 'none', typ: 'JWT' })}.${part(claims)}.`

/** Reads a token without any proof: these tokens are signed by nobody. */
function readClaims(token: string): Record<string, unknown> {
  try {
    return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()) as Record<string, unknown>
  } catch {
    return {}
  }
}

/** A provider's ID token, as a test gives it to the program that signs in with it. */
export const providerToken = (claims: { sub: string; email: string; name?: string; picture?: string }) =>
  makeToken(claims)

type Answer = Record<string, unknown>

/** Who has an account, and which credentials are good for it. */
export class Accounts {
  readonly #accounts = new Map<string, Account>()
  readonly #refreshTokens = new Map<string, string>()
  /** How long ID tokens live, in seconds. */
  tokenLifetime = 3600
  /** ID tokens of earlier series are no longer taken. */
  #series = 1

  byId(uid: string): Account | undefined {
    return this.#accounts.get(uid)
  }

  find(email: string): Account | undefined {
    return [...this.#accounts.values()].find((account) => account.email === email.toLowerCase())
  }

  /** The account that a request speaks for; null without a valid token. */
  holder(authorization: string | undefined): Account | null {
    const claims = readClaims(authorization?.replace(/^(Bearer|Firebase) /, '') ?? '')
    if (claims.series !== this.#series || Number(claims.exp) * 1000 <= Date.now()) return null
    return this.#accounts.get(String(claims.user_id)) ?? null
  }

  /** Every ID token so far is worth nothing from now on; programs get new ones with their refresh tokens. */
  expireTokens(): void {
    this.#series++
  }

  /** Ends every session of the account: its refresh tokens are worth nothing from now on. */
  revoke(uid: string): void {
    for (const [token, owner] of this.#refreshTokens) if (owner === uid) this.#refreshTokens.delete(token)
  }

  /** As when its owner has deleted it. */
  remove(email: string): void {
    const { uid } = this.find(email)!
    this.revoke(uid)
    this.#accounts.delete(uid)
  }

  changePassword(email: string, password: string): void {
    const account = this.find(email)!
    account.password = password
    this.revoke(account.uid)
  }

  /** Answers one request of the identity service; `operation` is what stands behind "accounts:". */
  answer(operation: string, request: Record<string, string>): Answer {
    switch (operation) {
      case 'signUp':
        return this.#signUp(request.email ?? '', request.password ?? '')
      case 'signInWithPassword': {
        const account = this.find(request.email ?? '')
        if (!account || account.password !== request.password) throw new IdentityRefusal('INVALID_LOGIN_CREDENTIALS')
        return this.#session(account)
      }
      case 'signInWithIdp':
        return this.#signInWithProvider(new URLSearchParams(request.postBody))
      case 'lookup': {
        const { password, providers, uid: localId, ...rest } = this.#byToken(request.idToken)
        return {
          users: [{ ...rest, localId, providerUserInfo: providers, ...(password !== null && { passwordHash: 'set' }) }],
        }
      }
      case 'update': {
        const account = this.#byToken(request.idToken)
        if (request.password === undefined) return { localId: account.uid }
        checkPassword(request.password)
        this.changePassword(account.email, request.password)
        return this.#session(account)
      }
      default:
        throw new IdentityRefusal('OPERATION_NOT_ALLOWED')
    }
  }

  refresh(refreshToken: string): Answer {
    const account = this.#accounts.get(this.#refreshTokens.get(refreshToken) ?? '')
    if (!account) throw new IdentityRefusal('TOKEN_EXPIRED')
    const { idToken, expiresIn } = this.#session(account, refreshToken)
    return {
      access_token: idToken,
      id_token: idToken,
      refresh_token: refreshToken,
      expires_in: expiresIn,
      user_id: account.uid,
    }
  }

  #signUp(email: string, password: string): Answer {
    if (!/^\S+@\S+$/.test(email)) throw new IdentityRefusal('INVALID_EMAIL')
    checkPassword(password)
    if (this.find(email)) throw new IdentityRefusal('EMAIL_EXISTS')
    return this.#session(this.#add(email, password, 'password', email))
  }

  #signInWithProvider(form: URLSearchParams): Answer {
    const providerId = form.get('providerId') ?? ''
    const { sub, email, name, picture } = readClaims(form.get('id_token') ?? '') as Record<string, string | undefined>
    if (!sub || !email) throw new IdentityRefusal('INVALID_IDP_RESPONSE')
    const known = this.find(email)
    const account = known ?? this.#add(email, null, providerId, sub)
    account.displayName ??= name
    account.photoUrl ??= picture
    if (!account.providers.some((provider) => provider.providerId === providerId))
      account.providers.push({ providerId, rawId: sub, email })
    return { ...this.#session(account), providerId, isNewUser: !known }
  }

  #add(email: string, password: string | null, providerId: string, rawId: string): Account {
    const uid = `u${this.#accounts.size + 1}${randomBytes(4).toString('hex')}`
    const account = { uid, email: email.toLowerCase(), password, providers: [{ providerId, rawId, email }] }
    this.#accounts.set(uid, account)
    return account
  }

  #byToken(idToken: string | undefined): Account {
    const account = this.holder(idToken)
    if (!account) throw new IdentityRefusal('INVALID_ID_TOKEN')
    return account
  }

  #session(account: Account, refreshToken = randomBytes(12).toString('hex')): Answer {
    this.#refreshTokens.set(refreshToken, account.uid)
    const iat = Math.floor(Date.now() / 1000)
    const { uid, email } = account
    // Two tokens of one second must differ, or the client takes the second for no news.
    const jti = randomBytes(4).toString('hex')
    const idToken = makeToken({
      user_id: uid,
      sub: uid,
      email,
      iat,
      exp: iat + this.tokenLifetime,
      jti,
      series: this.#series,
    })
    return { idToken, refreshToken, expiresIn: String(this.tokenLifetime), localId: uid, email }
  }
}

function checkPassword(password: string): void {
  if (password.length < 6) throw new IdentityRefusal('WEAK_PASSWORD : Password should be at least 6 characters')
}
