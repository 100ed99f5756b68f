/** Entry point of the main process: starts windows, tabs, menus, settings, agents and the separate store process. */
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { setFlagsFromString } from 'node:v8'
import { isApplicationLink } from '../shared/shared-link.ts'
import { canExportFile } from '../shared/store/export-access.ts'
import { startAgents } from './agents/index.ts'
import { cliPath, findProgram } from './agents/programs/find-program.ts'
import { endWithDetachedProcesses, spawnInOwnGroup } from './agents/programs/process-groups.ts'
import { createProgramEnvironment } from './agents/programs/spawn.ts'
import { createSimulatedWeb } from './agents/reach/simulated-web.ts'
import { toAgentSettings } from './agents/settings.ts'
import { startAi } from './ai/index.ts'
import { startDesktopNotifications } from './desktop-notifications.ts'
import { startFonts } from './fonts/index.ts'
import { initGovernanceReports, reportAiPrompt, reportMcpCall } from './governance-reports.ts'
import { whyUpdaterIsDisabled } from './help/updater.ts'
import { registerIpcHandlers } from './ipc.ts'
import { isFigFile, launch, readServerUrl, readSetting } from './launch.ts'
import { openDeepLink } from './lifecycle/links.ts'
import { startPlatform } from './platform/index.ts'
import { startPlugins } from './plugins/index.ts'
import { startHiddenRestEditors } from './rest-helper.ts'
import { createProxyEnv, describePolicy, readPolicy, runCommand } from './settings/policy.ts'
import { Shell } from './shell.ts'
import { openFile } from './tabs/open-tabs.ts'
import { handleTestRequests } from './testing.ts'
import { importFilesAndShowErrors } from './transfer/transfer.ts'

// ignore write errors: the program that reads our output may have ended, or a log's disk may be full
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

// a failed background task must not end the application while users have files open
process.on('unhandledRejection', (error) => console.error('[main]', error))

const resources = dirname(fileURLToPath(import.meta.url))
const { userData, test, args } = launch.options

const platform = startPlatform(launch, {
  resources,
  workspace: join(userData, 'workspace'),
  version: process.env.npm_package_version ?? '0.1.0',
  packaged: process.env.MIRELO_PACKAGED === '1',
  test,
})

/**
 * How long after the start the application registers as the desktop's handler for links and files, in ms. Registering
 * earlier would delay the first windows.
 */
const HANDLER_MS = 5000

const shell = new Shell(platform, null, readServerUrl('vuzirServer'))
const { look, windows, store, gate, lifecycle } = shell
const readingPolicy = readPolicy(process.platform, runCommand)
await look.initLocale()
platform.system.on('theme', () => look.notifyIfThemeChanged())
registerIpcHandlers(shell)
if (test) handleTestRequests(shell)
shell.updater.start()
shell.stopping.push(() => shell.updater.stop())
shell.menu.install()

const policy = await readingPolicy
const proxy = createProxyEnv(policy)
// requests of this process, such as those for logging in, must use the same proxy as the store
Object.assign(process.env, proxy.env)
if (process.env.HTTPS_PROXY || process.env.https_proxy || process.env.HTTP_PROXY || process.env.http_proxy)
  await import(new URL('./proxy.js', import.meta.url).href)
if (Object.keys(policy.sources).length > 0) console.log(describePolicy(policy))
if (process.env.QUORIX_LOG === 'debug') {
  const { packaged } = platform.app
  const { disableUpdater } = policy
  const blocked = whyUpdaterIsDisabled({
    packaged,
    platform: process.platform,
    disableUpdater,
    msi: false,
    nsis: false,
  })
  console.log(`[updater] off: ${blocked ?? 'this build has no feed'}`)
}
shell.account.selectConfiguredServer(policy)
startDesktopNotifications(shell)
initGovernanceReports(shell)
shell.stopping.push(startHiddenRestEditors(shell))
store.start((reason) => void lifecycle.handleRepeatedStoreCrash(reason), proxy)
const opened = gate.start().catch((error) => console.error('[gate]', error))

const fonts = startFonts(shell, readServerUrl('googleFontsServer'))
shell.stopping.push(() => fonts.stop())

const plugins = startPlugins(platform, shell.files)
shell.stopping.push(() => plugins.stop())

const ai = startAi({
  platform,
  data: shell.data,
  programs: {
    which: (name) => findProgram(name),
    spawn: spawnInOwnGroup,
    end: endWithDetachedProcesses,
    env: (extra) => createProgramEnvironment(extra),
  },
  answerers: {
    providers: () => agents.providers.list(),
    savedModels: async () => toAgentSettings(await agents.settings.read()).models,
    cliPath: (spec) => cliPath(spec),
    serverRoute: (id) => agents.providers.serverRoute(id),
  },
  store: store.client,
  account: () => shell.account.session?.user.id ?? null,
  report: (view, prompt, action) => reportAiPrompt(shell.views.infoOf(view)?.fileKey ?? null, prompt, action),
  turnedOff: () => void agents.chats.review(),
})
shell.stopping.push(() => ai.stop())

const agents = startAgents(
  {
    platform,
    windows,
    workspace: store.client.workspace,
    dialogs: shell.files,
    questions: shell.questions,
    ai: store.client.ai,
    chatsOfFiles: store.client.chats,
    orgs: store.client.orgs,
    account: () => shell.account.session?.user.id ?? null,
    github: { server: readServerUrl('githubServer'), clientId: readSetting('githubApp') },
    ...(test && process.env.MIRELO_TEST_WEB ? { web: createSimulatedWeb(process.env.MIRELO_TEST_WEB) } : {}),
    mayCopy: (fileKey) => canExportFile(store.client, fileKey),
    fileOf: (view) => shell.views.infoOf(view)?.fileKey ?? null,
    report: reportMcpCall,
    reportPrompt: (fileKey, prompt) => reportAiPrompt(fileKey, prompt, 'agents_chat'),
  },
  opened,
)
agents.chats.checks.push(async () => (await ai.refusal('agent'))?.message ?? null)
// stop running chats only if AI has been disabled; used-up credits only prevent new messages
agents.chats.whyForbidden = async () => {
  const refusal = await ai.refusal('agent')
  return refusal?.code === 'disabled' ? refusal.message : null
}
store.workspaceEvents.on((event) => {
  if (event.type === 'file.deleted') agents.scheduleChatCleanup()
})
shell.stopping.push(() => agents.stop())

const saveAllQuietly = async () => {
  await Promise.all([...windows.controllers.values()].map(({ tabs }) => tabs.saver.saveAllWithoutAsking()))
  await store.flush()
}
platform.system.on('suspend', () => void saveAllQuietly().catch(console.error))
platform.system.on('lock', () => void saveAllQuietly().catch(console.error))
platform.system.on('resume', () => {
  shell.updater.checkIfDue()
  shell.account.resumeAfterSleep()
})

platform.app.on('secondStart', (given) => {
  if (given.length === 0) platform.app.toFront()
  handleLaunchArguments(given)
})
handleLaunchArguments(args)

// don't register the application as a handler if it was started with another data folder, as in tests
if (!test && !process.env.QUORIX_USER_DATA) {
  const offer = () => platform.system.registerAsDefaultHandler()
  const late = setTimeout(() => offer().catch((error) => console.warn('[links]', error.message)), HANDLER_MS)
  late.unref()
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => void lifecycle.quit())
}

// until here an uncaught error ends the application; from here on users have files open, so errors are only logged
process.on('uncaughtException', (error) => console.error('[main]', error))

// Turns off V8's baseline compiler. Its machine code is several times as large as bytecode, is never freed, and gains
// nothing in a process that mostly waits. This comes last because Node.js loads its built-in modules more slowly after
// flags have changed.
setFlagsFromString('--no-sparkplug')

/**
 * Handles the command-line arguments: links and files to open, and `--claim-files`. Also called if the application is
 * started again while it runs.
 */
function handleLaunchArguments(launchArguments: string[]) {
  for (const arg of launchArguments) {
    if (isApplicationLink(arg)) openDeepLink(shell, arg)
    else if (arg === '--claim-files')
      void shell.account
        .releaseFilesOfSignedOutAccounts()
        .then((count) =>
          console.log(`This computer got the files of ${count} ${count === 1 ? 'account' : 'accounts'}.`),
        )
    else if (isFigFile(arg)) gate.whenOpen(`file:${arg}`, () => void importAndOpenFigFile(arg))
  }
}

async function importAndOpenFigFile(path: string) {
  const tabs = windows.front?.tabs
  if (!tabs) return
  tabs.ctl.win.focus()
  const { files } = await importFilesAndShowErrors(shell, tabs, null, [path])
  for (const { fileKey, name } of files) openFile(tabs, { fileKey, title: name })
}
