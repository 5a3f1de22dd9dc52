import { afterAll, beforeAll, expect, it } from 'vitest'
import { startCloud, type StandInCloud } from '../../test/cloud/start-cloud.ts'
import { googleAddresses } from './configuration.ts'
import { getGoogleTokens } from './google-sign-in.ts'

let cloud: StandInCloud
beforeAll(async () => void (cloud = await startCloud()))
afterAll(() => cloud.close())

const client = () => ({ id: 'test', secret: '', ...googleAddresses(cloud.address) })

it('gets the tokens of the account that is chosen in the browser', async () => {
  let seen = ''
  const tokens = await getGoogleTokens(async (url) => {
    const callback = new URL(url).searchParams.get('redirect_uri')!
    // Others who find the port learn nothing, and change nothing.
    for (const knock of ['/?code=forged&state=guessed', '//'])
      expect((await fetch(`${callback}${knock}`)).status).toBe(404)
    seen = await (await fetch(`${url}&email=ada@example.com`)).text()
  }, client())
  expect(seen).toContain('go back to Vellumate')
  const device = await cloud.client('other@example.com')
  const user = await device.identity.signInWithGoogle(tokens.idToken, tokens.accessToken)
  expect(user).toMatchObject({ email: 'ada@example.com', displayName: 'ada', hasPassword: false })
})

it('counts as given up when the page is refused, closed for good, or opened again', async () => {
  const refuse = async (url: string) => {
    const { redirect_uri: callback, state } = Object.fromEntries(new URL(url).searchParams)
    await fetch(`${callback}/?error=access_denied&state=${state}`)
  }
  await expect(getGoogleTokens(refuse, client())).rejects.toThrow('popup-closed-by-user')
  await expect(getGoogleTokens(async () => {}, client(), 20)).rejects.toThrow('popup-closed-by-user')
  const first = expect(getGoogleTokens(async () => {}, client())).rejects.toThrow('popup-closed-by-user')
  await expect(getGoogleTokens(refuse, client())).rejects.toThrow('popup-closed-by-user')
  await first
})
