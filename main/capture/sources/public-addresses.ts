import { isIPv4, isIPv6 } from 'node:net'

/** Addresses that no public site has: networks at home and at work, this machine, and what is reserved. */
const V4_BLOCKS: readonly [base: string, prefix: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.88.99.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 4],
  ['240.0.0.0', 4], // 255.255.255.255 included.
]

export function ipv4ToInt(ip: string): number | null {
  const parts = ip.split('.')
  if (parts.length !== 4 || parts.some((part) => !/^\d{1,3}$/.test(part) || Number(part) > 255)) return null
  return parts.reduce((value, part) => value * 256 + Number(part), 0)
}

/** The eight 16-bit groups of an address. */
export function expandIpv6(ip: string): number[] | null {
  let text = ip.toLowerCase().replace(/%.*$/s, '')
  const dotted = /[^:]*\..*$/.exec(text)?.[0]
  if (dotted) {
    const value = ipv4ToInt(dotted)
    if (value === null) return null
    text = `${text.slice(0, -dotted.length)}${(value >>> 16).toString(16)}:${(value & 0xffff).toString(16)}`
  }
  const halves = text.split('::')
  if (halves.length > 2) return null
  const [before, after] = halves.map((half) => (half ? half.split(':') : []))
  const missing = 8 - before!.length - (after?.length ?? 0)
  if (missing < 0) return null
  const groups = after ? [...before!, ...Array<string>(missing).fill('0'), ...after] : before!
  return groups.length === 8 && groups.every((group) => /^[\da-f]{1,4}$/.test(group))
    ? groups.map((group) => parseInt(group, 16))
    : null
}

function isPrivateV4(address: number | null): boolean {
  if (address === null) return true
  return V4_BLOCKS.some(([base, prefix]) => {
    const size = 2 ** (32 - prefix)
    return Math.floor(address / size) === Math.floor(ipv4ToInt(base)! / size)
  })
}

function isPrivateV6(groups: number[] | null): boolean {
  if (!groups) return true
  const startsWith = (...prefix: number[]) => prefix.every((group, at) => groups[at] === group)
  // The unspecified address and the loopback one carry 0.0.0.0 and 0.0.0.1, which are private too.
  const carriesV4 =
    startsWith(0, 0, 0, 0, 0, 0) || startsWith(0, 0, 0, 0, 0, 0xffff) || startsWith(0x64, 0xff9b, 0, 0, 0, 0)
  if (carriesV4) return isPrivateV4(groups[6]! * 65_536 + groups[7]!)
  const first = groups[0]!
  const isLocal = (first & 0xfe00) === 0xfc00 || (first & 0xffc0) === 0xfe80 || (first & 0xffc0) === 0xfec0
  const isMulticast = (first & 0xff00) === 0xff00
  const isDocumentation = startsWith(0x2001, 0xdb8)
  const isDiscard = startsWith(0x100, 0, 0, 0)
  return isLocal || isMulticast || isDocumentation || isDiscard
}

/** Whether an address must not be reached on behalf of a web page. What is no address at all must not either. */
export function isPrivateAddress(ip: string): boolean {
  if (isIPv4(ip)) return isPrivateV4(ipv4ToInt(ip))
  return isIPv6(ip) ? isPrivateV6(expandIpv6(ip)) : true
}
