/*
 * Runs the setup service and the shared list against small fake APIs that hold only the calls a
 * test needs, hence the casts to SetupApi. The fakes hand their listeners and promise resolvers to
 * local variables, so that a test decides when an event or a slow reply arrives. Results are then
 * read from the state, by polling where they arrive asynchronously.
 */
import { expect, test } from 'vitest'
import { AgentSetupService, type SetupApi } from './service.ts'
import { SharedList } from './shared-list.ts'

/**
 * Neither stored model is in its provider's list. The first test expects “gone” to give way to
 * “llama” for ollama, but “alias” to be kept for claude-code.
 */
const settings = { providerId: null, models: { ollama: 'gone', 'claude-code': 'alias' }, custom: [] }
const provider = (id: string, kind: string, models: string[]) => ({
  id,
  kind,
  models,
  label: id,
  available: true,
})

test('applies responses of the main process, and keeps the providers when reading them again fails', async () => {
  const sent: unknown[] = []
  let fails = false
  const api = {
    providers: async () => {
      if (fails) throw new Error('no')
      return [provider('ollama', 'openai-compatible', ['llama'])]
    },
    settings: async () => settings,
    setSettings: async (patch: object) => {
      sent.push(patch)
      return { ...settings, providerId: 'ollama' }
    },
  }
  const service = new AgentSetupService(api as unknown as SetupApi)
  await service.refreshProvidersAndSettings()
  const [ollama] = service.get().providers
  expect(service.modelOf(ollama!)).toBe('llama')
  expect(service.modelOf(provider('claude-code', 'claude-code', ['default']))).toBe('alias')
  await service.setDefaultProvider('ollama', 'llama')
  expect(sent).toEqual([{ providerId: 'ollama', models: { ollama: 'llama' } }])
  expect(service.get().settings.providerId).toBe('ollama')
  fails = true
  await expect(service.refreshProvidersAndSettings()).rejects.toThrow('no')
  expect(service.get()).toMatchObject({ providersLoading: false, providers: [{ id: 'ollama' }] })
  // Reads the settings but not the providers, so it works although `fails` is still set. Its save
  // is the second patch, after that of setDefaultProvider.
  await service.changeTeam(() => ({ members: [], removed: service.team().map(({ id }) => id) }))
  expect(sent).toHaveLength(2)
})

test('shows providers that respond quickly before slow ones', async () => {
  const [quick, slow] = ['ollama', 'codex'].map((id) => provider(id, id, []))
  let tell = (_: unknown[]) => {}
  let answer = () => {}
  const service = new AgentSetupService({
    settings: async () => settings,
    onMcpState: () => () => {},
    onSettings: () => () => {},
    onProviders: (listener: unknown) => {
      tell = listener as typeof tell
      return () => {}
    },
    providers: () =>
      new Promise((done) => {
        answer = () => done([slow!, quick!])
      }),
  } as unknown as SetupApi)
  const shown = () => service.get().providers.map(({ id }) => id)
  service.start()
  // Early replies count only while providers load. start() sets that flag and calls providers()
  // before it returns, so no wait is needed here.
  tell([quick])
  expect(shown()).toEqual(['ollama'])
  // The full reply replaces the early list, order included, so codex moves to the front.
  answer()
  await expect.poll(shown).toEqual(['codex', 'ollama'])
})

test('keeps changes that other pages make to the team while slow providers are read, and later', async () => {
  const team = (...removed: string[]) => ({ ...settings, team: { members: [], removed } })
  let stored = team('a')
  let tell = (_: unknown) => {}
  let answer = () => {}
  const service = new AgentSetupService({
    settings: async () => stored,
    setSettings: async (patch: object) => (stored = { ...stored, ...patch }),
    onMcpState: () => () => {},
    onProviders: () => () => {},
    onSettings: (listener: typeof tell) => {
      tell = listener
      return () => {}
    },
    providers: () => new Promise((done) => (answer = () => done([]))),
  } as unknown as SetupApi)
  service.start()
  // Wait until the first read is applied: it already holds the old team “a” and would overwrite
  // the event sent next.
  await expect.poll(() => service.get().settings).toEqual(team('a'))
  tell((stored = team('a', 'b')))
  answer()
  await expect.poll(() => service.get().providersLoading).toBe(false)
  expect(service.get().settings).toEqual(team('a', 'b'))
  // Changed without an event, so the page still holds “a, b”. Building on that copy would lose
  // “c”, which is why changeTeam reads the stored team first.
  stored = team('a', 'b', 'c')
  await service.changeTeam(({ members, removed }) => ({ members, removed: [...removed, 'd'] }))
  expect(service.get().settings).toEqual(team('a', 'b', 'c', 'd'))
})

test('applies changes locally without the desktop application', async () => {
  const service = new AgentSetupService(null)
  service.start()()
  await service.refreshProvidersAndSettings()
  await service.updateManagerSettings({ enabled: true })
  expect(service.managerSettings().enabled).toBe(true)
})

test('keeps a list when reading it again fails', async () => {
  let reads = 0
  const box = new SharedList(async () => {
    if (++reads === 2) throw new Error('Offline')
    return [reads]
  })
  await box.refresh()
  await box.refresh()
  // Two requests were already sent, so this must not read a third time, even though the last one
  // failed.
  box.loadIfNeeded()
  expect([box.get(), reads]).toEqual([{ list: [1], loading: false, error: 'Offline' }, 2])
})
