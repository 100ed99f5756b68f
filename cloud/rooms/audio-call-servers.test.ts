/*
 * Parses a STUN and a TURN entry from the settings, then checks what a user's browser would get
 * for each and that malformed entries are refused.
 */
import { createHmac } from 'node:crypto'
import { expect, it } from 'vitest'
import { readSettings } from '../settings.ts'
import { startTestCloud } from '../testing/service.ts'
import { iceServersFor } from './audio-call-servers.ts'

it('creates a temporary password for the relay, and never sends its secret', async () => {
  const { ice } = readSettings({
    MIRELO_CLOUD_ICE: 'stun:a.example.com:3478, turn:se/cret@b.example.com:3478',
  })
  const cloud = await startTestCloud({ ice })
  const [stun, turn] = iceServersFor(cloud.service, 'ada')
  await cloud.stop()
  expect(stun).toEqual({ urls: 'stun:a.example.com:3478' })
  // The username is the expiry in Unix seconds, a colon and the user ID, hence the factor 1000
  // before comparing with Date.now().
  const [ends, user] = turn.username?.split(':') ?? []
  expect([user, Number(ends) * 1000 > Date.now(), turn.urls]).toEqual([
    'ada',
    true,
    'turn:b.example.com:3478',
  ])
  // The HMAC covers the expiry too, so a changed expiry no longer matches the password.
  expect(turn.credential).toBe(createHmac('sha1', 'se/cret').update(`${ends}:ada`).digest('base64'))
  // The second argument of expect names the entry that was wrongly accepted.
  for (const odd of ['turn:b.example.com', 'stun:x@a.example.com', 'https://a.example.com'])
    expect(() => readSettings({ MIRELO_CLOUD_ICE: odd }), odd).toThrow('MIRELO_CLOUD_ICE')
})
