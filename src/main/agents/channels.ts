/*
 * Registers the channels through which windows reach the agents code. Each name gets the `agents:`
 * prefix and a list of roles, and its argument becomes a plain record before a handler sees it.
 * Setup requests serve the editor and home roles, while chat requests and the two one-way messages
 * serve the editor alone. Handlers that add files resolve the chat's folder first, then pass
 * everything through one save step.
 */
import type { AttachAnswer } from '../../shared/agents/files.ts'
import { MAX_ATTACHMENTS } from '../../shared/agents/files.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import type { Role, View } from '../platform/types.ts'
import { attachmentPreview, type GivenFile, readFiles, saveAttachments } from './files/attachments.ts'
import { readClipboard } from './files/clipboard.ts'
import { isChatId } from './files/names.ts'
import type { Agents } from './index.ts'
import { here } from './outside-apps/apps.ts'
import { connect, disconnect } from './outside-apps/connect.ts'
import { configText, listClients } from './outside-apps/files.ts'
import { changeSettings, settingsOf } from './settings.ts'

type Arguments = Record<string, unknown>

/**
 * Shared by every call that adds nothing, so callers must not push into its arrays.
 */
const NOTHING: AttachAnswer = { attachments: [], errors: [] }

/** What pages may ask of agents. */
export function answerPages(agents: Agents): void {
  const { channels, clipboard } = agents.needs.platform
  // A non-object argument becomes `{}`, so handlers can destructure it without throwing. The
  // fields stay `unknown`, and each handler has to check or convert them.
  const answer = (roles: Role[], name: string, run: (view: View, arg: Arguments) => unknown) =>
    channels.handle(`agents:${name}`, roles, (view, arg) => run(view, isObject(arg) ? arg : {}))
  const setup = answer.bind(null, ['editor', 'home'])
  const chat = answer.bind(null, ['editor'])
  // Read anew on each call, because the server may have no URL yet when the channels are
  // registered.
  const endpoint = () => {
    const { server } = agents
    return server?.url ? { url: server.url, token: server.token } : null
  }
  const running = () => {
    const at = endpoint()
    if (!at) throw new Error(t("The MCP server isn't running"))
    return at
  }

  setup('mcp', () => agents.state())
  setup('settings', async () => settingsOf(await agents.settings.read()))
  setup('set-settings', (_view, patch) => changeSettings(agents.settings, patch))
  setup('clients', () => listClients(here(), endpoint()))
  setup('client-config', (_view, { client }) => configText(String(client), running(), here()))
  setup('connect', (view, { client }) =>
    connect(String(client), running(), here(), (options) => agents.needs.questions.ask(view.window, options)),
  )
  setup('disconnect', (_view, { client }) => disconnect(String(client), here(), agents.work))

  // Throws on an invalid chat id before a folder is derived from it.
  const folderOf = ({ chatId }: Arguments): string => {
    if (!isChatId(chatId)) throw new Error('agents: not a chat')
    return agents.chatFolder(chatId)
  }
  const save = (folder: string, files: readonly GivenFile[]) =>
    saveAttachments(folder, files, agents.pictures)
  // Files that were read are saved even if others failed: two files and one read error give up to
  // two attachments, with the read error listed first.
  const savePaths = async (folder: string, paths: readonly string[]): Promise<AttachAnswer> => {
    const { files, errors } = await readFiles(paths)
    const saved = await save(folder, files)
    return { attachments: saved.attachments, errors: [...errors, ...saved.errors] }
  }
  chat('attach', (_view, arg) => {
    // Keeps one file above the maximum, so `saveAttachments` can still receive too many. The cut
    // comes before the filter, so malformed entries count towards it.
    const files = Array.isArray(arg.files) ? arg.files.slice(0, MAX_ATTACHMENTS + 1) : []
    return save(
      folderOf(arg),
      files.filter((file) => typeof file?.name === 'string' && file.bytes instanceof Uint8Array),
    )
  })
  chat('pick-attachments', async (view, arg) => {
    // Resolved before the dialog opens, so a bad chat id fails without asking the user for files.
    const folder = folderOf(arg)
    const paths = await agents.needs.dialogs.open(view.window, {
      title: t('Add files and photos'),
      button: t('Add'),
      many: true,
      filters: [{ name: t('Images and PDFs'), extensions: ['pdf', 'png', 'jpg', 'jpeg', 'webp', 'gif'] }],
    })
    return paths.length > 0 ? savePaths(folder, paths) : NOTHING
  })
  chat('attach-clipboard', async (_view, arg) => {
    const folder = folderOf(arg)
    const found = await readClipboard(clipboard, agents.pictures)
    if (!found) return NOTHING
    return 'paths' in found ? savePaths(folder, found.paths) : save(folder, [found.picture])
  })
  chat('attachment-preview', (_view, { path }) => attachmentPreview(agents.work, path, agents.pictures))
  chat('forget-chat', (_view, arg) => {
    // Called only for its check, which makes the cast below valid.
    folderOf(arg)
    return agents.forgetChat(arg.chatId as string)
  })

  const hear = (name: string, run: (view: View, arg: Arguments) => void) =>
    channels.listen(`agents:${name}`, ['editor'], (view, arg) => run(view, isObject(arg) ? arg : {}))
  hear('tool-result', (view, result) => agents.calls.answer(view, result))
  hear('consent-answer', (view, given) => agents.consent.answer(view, given))
}
