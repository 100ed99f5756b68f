/*
 * A form that adds an MCP connector, reached either by a server URL or by a command on this
 * computer. The inputs of both kinds stay in state while the user switches between them, but only
 * those of the chosen kind go into `transport`. After a successful add, the form finds the new
 * connector's id, opens its page and then tests the connection.
 */
import { useState } from 'react'
import { Select, useT } from '../../../design/index.ts'
import { AddForm, TextField } from '../forms.tsx'
import { Field } from '../rows.tsx'
import { addUrlScheme, isWebUrl } from '../server-url.ts'
import type { AgentSettingsService } from '../service.ts'
import { splitCommand } from './command.ts'
import { runAndStoreConnectors, testConnector } from './connectors.ts'

export function AddConnectorForm({ service }: { service: AgentSettingsService }) {
  const t = useT()
  const [name, setName] = useState('')
  const [kind, setKind] = useState<'http' | 'stdio'>('http')
  const [address, setAddress] = useState('')
  const [key, setKey] = useState('')
  const [line, setLine] = useState('')
  const [busy, setBusy] = useState(false)
  // The completed address is both what gets checked and what gets sent, so the two can't differ.
  const url = addUrlScheme(address)
  const [command = '', ...args] = splitCommand(line)
  const isWhole = kind === 'http' ? isWebUrl(url) : command !== ''
  const add = async () => {
    // The form is disabled while there is no `api`, which is what this assertion relies on.
    const api = service.api!
    // An empty key is left out altogether: spreading '' adds no property.
    const transport = kind === 'http' ? { kind, url, ...(key && { key }) } : { kind, command, args }
    setBusy(true)
    let added: string | undefined
    const done = await runAndStoreConnectors(async () => {
      // `addConnector` returns the whole list without saying which entry is new, so the ids are
      // noted first. With a and b before and a, b and c after, c is the new one.
      const before = new Set((await api.connectors()).map(({ id }) => id))
      const list = await api.addConnector({ name: name.trim(), transport })
      added = list.find(({ id }) => !before.has(id))?.id
      return list
    })
    setBusy(false)
    // After a failure the form stays open with everything the user typed.
    if (!done) return
    // If no new id turned up, this passes null instead of a page, and the test is skipped.
    service.openSetting(added ? `connector:${added}` : null)
    if (added) await testConnector(added)
  }
  return (
    <AddForm
      label={t('Add connector')}
      busy={busy}
      onAdd={add}
      disabled={!name.trim() || !isWhole || !service.api}
      note={t(
        'An MCP server your agents can use in chats where you turn it on. Agents reach it through this app: each tool asks before it runs unless you allow it. Keys are kept in your keychain.',
      )}
    >
      <TextField label={t('Name')} placeholder={t('Name')} value={name} onChange={setName} />
      <Field label={t('Connection')}>
        <Select
          label={t('Connection')}
          variant="outlined"
          width={220}
          value={kind}
          onChange={setKind}
          options={[
            { value: 'http', label: t('Server URL') },
            { value: 'stdio', label: t('Command on this computer') },
          ]}
        />
      </Field>
      {kind === 'http' ? (
        <>
          <TextField
            label={t('Server URL')}
            placeholder="https://mcp.example.com/mcp"
            value={address}
            onChange={setAddress}
          />
          <TextField label={t('API key (optional)')} secret value={key} onChange={setKey} />
          <p className="agents-note">
            {t(
              'A server you sign in to (Notion, Linear, Asana) needs no key: add it, then Sign in on its page.',
            )}
          </p>
        </>
      ) : (
        <TextField
          label={t('Command')}
          placeholder="npx -y @example/mcp-server"
          value={line}
          onChange={setLine}
        />
      )}
    </AddForm>
  )
}
