import { expect, test } from 'vitest'
import { DEFAULT_AI_SETTINGS, sanitizeAiSettings, sanitizeRoute } from './settings.ts'

test('keeps the previous setting for each invalid value', () => {
  const base = { ...DEFAULT_AI_SETTINGS, text: { providerId: 'ollama' }, monthlyCredits: 500 }
  expect(sanitizeAiSettings({ monthlyCredits: '700', enabled: 'no', actions: 3 }, base)).toMatchObject({
    monthlyCredits: 500,
    enabled: true,
    text: { providerId: 'ollama' },
  })
  expect(sanitizeAiSettings({ text: null }, base).text).toBeNull()
  expect([12.6, -5, 2e7].map((n) => sanitizeAiSettings({ monthlyCredits: n }).monthlyCredits)).toEqual([
    13, 0, 1e7,
  ])
  const actions = {
    'make-image': { providerId: 'gemini-images', model: 'm'.repeat(301) },
    dance: { providerId: 'x' },
  }
  expect(sanitizeAiSettings({ actions }).actions).toEqual({ 'make-image': { providerId: 'gemini-images' } })
  expect(sanitizeRoute({ providerId: '' })).toBeNull()
})
