import { expect, test } from 'vitest'
import {
  cloudClipboardHasLegacySensitiveEnvelope,
  hydrateCloudClipboardSensitiveFields,
  mergeSensitiveIntoCloudMetadata,
  scrubCloudClipboardEnvelope,
  scrubCloudCollectionEnvelope,
} from './cloud-envelope.ts'
import {
  createHandoffEcho,
  createHandoffEventId,
  matchesHandoffEcho,
  shouldApplyHandoff,
  shouldPublishHandoff,
} from './live-handoff.ts'

const now = 1_700_000_000_000
const event = { eventId: 'B', seq: 7, hash: 'h', deviceId: 'other', capturedAt: now }

test.each([
  ['a newer event', {}, {}, true],
  ['the event handled last', { eventId: 'A' }, {}, false],
  ['an event before the last', { seq: 6 }, {}, false],
  ['an event of this device', { deviceId: 'here' }, {}, false],
  ['a copy of 59 s ago', { capturedAt: now - 59_000 }, {}, true],
  ['a copy of 61 s ago', { capturedAt: now - 61_000 }, {}, false],
  ['a copy of a clock 61 s ahead', { capturedAt: now + 61_000 }, {}, false],
  ['a copy without a time', { capturedAt: NaN }, {}, false],
  ['an event just after a copy made here', {}, { localCopyAt: now - 1900 }, false],
  ['an event 2 s after a copy made here', {}, { localCopyAt: now - 2000 }, true],
  ['a copy of before the one made here', { capturedAt: now - 3000 }, { localCopyAt: now - 2500 }, false],
  ['an event before a copy of a clock set back', {}, { localCopyAt: now + 5 }, true],
  ['the first event', { seq: 1 }, { watermark: null }, true],
])('%s', (_case, changes, input, expected) => {
  const here = { deviceId: 'here', watermark: { seq: 7, eventId: 'A' }, localCopyAt: null, now }
  expect(shouldApplyHandoff({ ...event, ...changes }, { ...here, ...input })).toBe(expected)
})

test('only fresh copies are published, each under its own id', () => {
  expect([-30_000, -31_000, 60_000, 61_000].map((offset) => shouldPublishHandoff(now + offset, now))).toEqual([
    true,
    false,
    true,
    false,
  ])
  expect(createHandoffEventId('dev', 36, 0.5)).toBe('dev-10-i')
  expect(createHandoffEventId('dev', now)).toMatch(/^dev-[0-9a-z]+-[0-9a-z]{1,10}$/)
})

test('the copy that an applied event makes is known for ten seconds', () => {
  const echo = createHandoffEcho(event, now)
  expect(matchesHandoffEcho(echo, { hash: 'h' }, now + 10_000)).toBe(true)
  expect(matchesHandoffEcho(echo, { hash: 'h' }, now + 10_001)).toBe(false)
  expect(matchesHandoffEcho(echo, { hash: 'x', eventId: 'B' }, now)).toBe(true)
  expect(matchesHandoffEcho(echo, { hash: 'x' }, now)).toBe(false)
  expect(matchesHandoffEcho(null, { hash: 'h' }, now)).toBe(false)
})

test('where a clip came from travels in its encrypted metadata and comes back', () => {
  const doc = { id: 'a', sourceApp: 'Screenshots', deviceName: 'Studio', metadata: null }
  const sealed = mergeSensitiveIntoCloudMetadata({ lines: 2 }, doc)
  expect(sealed).toEqual({ lines: 2, sourceApp: 'Screenshots', deviceName: 'Studio', syncedFrom: 'Studio' })
  const scrubbed = scrubCloudClipboardEnvelope(doc)
  expect(scrubbed).toEqual({ id: 'a', sourceApp: null, deviceName: '', metadata: null, captureOrigin: 'screenshot' })
  expect([doc, scrubbed].map(cloudClipboardHasLegacySensitiveEnvelope)).toEqual([true, false])
  expect(hydrateCloudClipboardSensitiveFields(scrubbed, sealed)).toMatchObject({
    sourceApp: 'Screenshots',
    deviceName: 'Studio',
  })

  expect(mergeSensitiveIntoCloudMetadata({ sourceApp: 'Mail' }, { sourceApp: '' })).toEqual({ sourceApp: 'Mail' })
  expect(hydrateCloudClipboardSensitiveFields({ metadata: { syncedFrom: 'Mac' } }).deviceName).toBe('Mac')
  expect(scrubCloudClipboardEnvelope({ captureOrigin: 'clipboard' })).not.toHaveProperty('captureOrigin')
  expect(scrubCloudCollectionEnvelope({ id: 'c', name: 'Trip', rules: {}, deviceName: 'Mac' })).toEqual({
    id: 'c',
    name: '',
    rules: null,
    deviceName: '',
  })
})
