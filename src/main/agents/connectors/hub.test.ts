import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { textOfResult } from '../../../shared/agents/tool-call.ts'
import { EncryptedKeys } from '../encrypted-keys.ts'
import { PrivateFile } from '../private-file.ts'
import { Connectors } from './connectors.ts'
import type { ConnectorRecord } from './records.ts'

test('doesn’t call a tool that was turned off or removed while the user was asked', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-connectors-'))
  const file = join(folder, 'connectors.json')
  const record: ConnectorRecord = {
    id: 'con_1',
    name: 'Tickets',
    enabled: true,
    tools: [{ name: 'close' }],
    policies: {},
    transport: { kind: 'stdio', command: process.execPath, args: ['-e', ''] },
  }
  let meanwhile = (_: Connectors): Promise<unknown> => Promise.resolve()
  const hub: Connectors = new Connectors({
    file,
    work: folder,
    openBrowser() {},
    changed() {},
    keys: new EncryptedKeys(new PrivateFile(join(folder, 'keys.json')), {} as never),
    async ask() {
      await meanwhile(hub)
      return { allow: true }
    },
  })
  const { signal } = new AbortController()
  const call = async () =>
    textOfResult(await hub.call(['con_1'], 'tickets__close', {}, { turnId: 'turn', signal }))
  try {
    for (const change of [
      () => hub.update({ id: 'con_1', policies: { close: 'off' } }),
      () => hub.update({ id: 'con_1', enabled: false }),
      () => hub.remove('con_1'),
    ]) {
      await writeFile(file, JSON.stringify([record]))
      meanwhile = change
      expect(await call()).toContain('or it is turned off')
    }
  } finally {
    hub.close()
    await rm(folder, { recursive: true })
  }
})
