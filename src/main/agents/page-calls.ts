/*
 * Connects the calls that pages make about agents to the objects that do the work. Most handlers
 * only unpack the arguments and delegate; the logic here concerns outside apps, which need a
 * running MCP server, and attachments, whose sources all end in the same save step. Results of
 * tool calls arrive on a separate channel, because they answer a message that the main process has
 * pushed to the page.
 */
import { type AttachResult, MAX_ATTACHMENTS } from '../../shared/agents/attachments.ts'
import { agentCalls } from '../../shared/agents/calls.ts'
import type { ToolFile } from '../../shared/agents/tool-call.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import { registerCallHandlers } from '../calls.ts'
import type { BoxOptions } from '../platform/types.ts'
import {
  createAttachmentPreview,
  type GivenFile,
  readAttachmentFiles,
  removeAttachment,
  saveAttachments,
} from './files/attachments.ts'
import { readCopiedFilesOrImage } from './files/clipboard.ts'
import type { Agents } from './index.ts'
import { createConnectCommand, validTokensOf } from './outside-apps/access.ts'
import { thisDevice } from './outside-apps/apps.ts'
import { confirmAndConnect, removeServerFromApp } from './outside-apps/connect.ts'
import { listOutsideApps, settingsToPaste } from './outside-apps/settings-files.ts'
import { changeAgentSettings, toAgentSettings } from './settings.ts'

/**
 * Returned if the user picks no file or the clipboard holds nothing usable.
 */
const NOTHING: AttachResult = { attachments: [], errors: [] }

/**
 * The declared type of a call proves nothing about what a page sends at run time, so each attached
 * file is checked before its name and bytes are used.
 */
const isGivenFile = (file: unknown): file is GivenFile =>
  isObject(file) && typeof file.name === 'string' && file.bytes instanceof Uint8Array

/**
 * Handles the calls that pages make about agents: their settings, providers, connectors, chat turns and attachments.
 */
export function registerAgentCalls(agents: Agents): void {
  const { providers, connectors } = agents
  const { dialogs, questions, platform } = agents.needs
  // Reads the settings once and returns a function that can be asked about many clients, as the
  // list of apps needs. That function returns null while the server has no URL, so the list still
  // works without a running server.
  const keysOf = async () => {
    const stored = await agents.settings.read()
    return (client: string) =>
      agents.server?.url
        ? {
            command: createConnectCommand(agents.discovery, client, stored),
            tokens: validTokensOf(agents.server, client),
          }
        : null
  }
  // For handlers that make no sense without the server: turns the null from keysOf into an error
  // with a translated message.
  const running = async (client: string) => {
    const keys = (await keysOf())(client)
    if (!keys) throw new Error(t("The MCP server isn't running"))
    return keys
  }
  const save = (chatId: string, files: readonly GivenFile[]) =>
    saveAttachments(agents.chatFolder(chatId), files, agents.pictures)
  // Reading and saving can each fail for single files. Both lists of errors are joined, reading
  // errors first, so with three paths of which one is unreadable the other two are still passed on
  // to be saved.
  const savePaths = async (chatId: string, paths: readonly string[]): Promise<AttachResult> => {
    const { files, errors } = await readAttachmentFiles(paths)
    const saved = await save(chatId, files)
    return { attachments: saved.attachments, errors: [...errors, ...saved.errors] }
  }

  registerCallHandlers(platform.channels, agentCalls, {
    mcp: () => agents.getServerState(),
    clients: async () => listOutsideApps(thisDevice(), await keysOf()),
    clientConfig: async ({ client }) =>
      settingsToPaste(client, (await running(client)).command, thisDevice()),
    async connect({ client }, view) {
      // Checked before the question, so that the user isn't asked to confirm a connection to a
      // server that isn't running. The result isn't needed here.
      await running(client)
      const ask = (options: BoxOptions) => questions.ask(view.window, options)
      // connectApp is passed as a callback and not called here, so nothing is connected before
      // confirmAndConnect has run its own steps.
      return confirmAndConnect(client, thisDevice(), ask, () => agents.connectApp(client))
    },
    async disconnect({ client }) {
      // Comes first: if it fails, the call ends here and the entry in the app's settings stays.
      await agents.disconnectApp(client)
      return removeServerFromApp(client, thisDevice(), agents.work)
    },
    settings: async () => toAgentSettings(await agents.settings.read()),
    setSettings: (patch) => changeAgentSettings(agents.settings, patch),

    providers: ({ fresh }) => providers.list(fresh),
    test: ({ providerId }) => providers.test(providerId),
    addServer: (server) => providers.addServer(server),
    removeServer: ({ id }) => providers.removeServer(id),
    auth: ({ providerId }) => providers.accounts.status(providerId),
    signIn: ({ providerId }) => providers.signIn(providerId),
    signOut: ({ providerId }) => providers.signOut(providerId),
    install: ({ providerId }) => providers.install(providerId),
    usage: ({ providerId, fresh }) => providers.usage(providerId, fresh),

    connectors: () => connectors.list(),
    addConnector: ({ name, transport }) => connectors.add({ name, transport }),
    updateConnector: (patch) => connectors.update(patch),
    removeConnector: ({ id }) => connectors.remove(id),
    testConnector: ({ id }) => connectors.test(id),
    signInConnector: ({ id }) => connectors.signIn(id),
    signOutConnector: ({ id }) => connectors.signOut(id),

    turn: (request, view) => agents.chats.start(view, request),
    stop: ({ turnId }, view) => agents.chats.stop(view, turnId),
    answerConsent: (answer, view) => agents.consent.receiveAnswer(view, answer),
    saveFiles: ({ reqId, files }, view) => agents.calls.saveFiles(view, reqId, files as ToolFile[]),
    // Lets through one file more than the limit, so that saveAttachments can tell a list that is
    // too long from one that is just full. The list is cut before it is filtered, so invalid
    // entries count towards the cut.
    attach: ({ chatId, files }) => save(chatId, files.slice(0, MAX_ATTACHMENTS + 1).filter(isGivenFile)),
    async pickAttachments({ chatId }, view) {
      const paths = await dialogs.open(view.window, {
        title: t('Add files and photos'),
        button: t('Add'),
        many: true,
        filters: [{ name: t('Images and PDFs'), extensions: ['pdf', 'png', 'jpg', 'jpeg', 'webp', 'gif'] }],
      })
      return paths.length > 0 ? savePaths(chatId, paths) : NOTHING
    },
    async attachClipboard({ chatId }) {
      const found = await readCopiedFilesOrImage(platform.clipboard, agents.pictures)
      if (!found) return NOTHING
      // Copied files come as paths and must be read first; a copied image already has its bytes
      // and is saved directly.
      return 'paths' in found ? savePaths(chatId, found.paths) : save(chatId, [found.picture])
    },
    attachmentPreview: ({ path }) => createAttachmentPreview(agents.work, path, agents.pictures),
    detach: ({ path }) => removeAttachment(agents.work, path),
    forgetChat: ({ chatId }) => agents.deleteChatKeepingExports(chatId),
  })
  // The page's answer to a pushed "agents:tool-call". It is matched by its request id and the
  // sending view, so an answer that comes after the call has ended is ignored.
  platform.channels.listen('agents:tool-result', ['editor'], (view, result) => {
    if (isObject(result)) agents.calls.receiveResult(view, result)
  })
}
