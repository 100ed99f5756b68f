/*
 * Finds out which agent programs and model servers can be used now. All checks start at once, and
 * the result keeps a fixed order: the programs of `CLI_SPECS`, then local servers, then custom
 * ones. A program is available if its executable is found and its sign-in is connected; a server
 * must list at least one model. A failed sign-in check or model request becomes part of that
 * provider's entry, so it doesn't reject the whole detection.
 */
import type { AuthState, ProviderInfo } from '../../../shared/agents/providers.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { CliSpec } from '../../ai/cli/spec.ts'
import { CLI_SPECS } from '../../ai/cli/specs.ts'
import { KeyRefused, LOCAL_SERVERS, listModels, type ModelServer } from '../../ai/servers/models.ts'
import type { SendRequest } from '../../ai/servers/request.ts'
import { cliPath, findProgram } from './find-program.ts'
import { installCommandForPlatform } from './install.ts'

export interface DetectOptions {
  which?(name: string): Promise<string | null>
  authOf?(spec: CliSpec, path: string): Promise<AuthState>
  /**
   * Undefined falls back to the models of the spec, without labels. An empty list is kept as it
   * is.
   */
  modelsOf?(spec: CliSpec): { models: string[]; labels: Record<string, string> } | undefined
  ask?: SendRequest
  /**
   * Called after each check with all providers checked so far, so that a slow one doesn't delay the others. Their order
   * is fixed.
   */
  found?(list: ProviderInfo[]): void
}

/** Checks all agent programs and model servers, and returns what each one still lacks before it can be used. */
export async function detectProviders(
  customServers: readonly (ModelServer & { hasKey?: boolean })[],
  getApiKey: (id: string) => Promise<string | null>,
  options: DetectOptions = {},
): Promise<ProviderInfo[]> {
  const servers = [...LOCAL_SERVERS.map((server) => ({ ...server, hasKey: false })), ...customServers]
  // Each result is stored at the index of its check, whichever ends first. If check 2 ends before
  // check 0, `found` gets [2] and then [0, 2].
  const answered: (ProviderInfo | undefined)[] = []
  const asked = [
    ...CLI_SPECS.map((spec) => detectAgentProgram(spec, options)),
    ...servers.map((server) => detectModelServer(server, getApiKey, options)),
  ]
  return Promise.all(
    asked.map(async (asking, i) => {
      const provider = await asking
      answered[i] = provider
      // `filter` also makes a new array, so later results don't change a list that was already
      // handed over.
      options.found?.(answered.filter((each) => each !== undefined))
      return provider
    }),
  )
}

async function detectAgentProgram(spec: CliSpec, options: DetectOptions): Promise<ProviderInfo> {
  const { id, label, note, bins, install, efforts } = spec
  const path = await cliPath(spec, options.which ?? findProgram)
  const connected: AuthState = { state: 'connected' }
  // The sign-in is read only for a program that was found. Without `authOf`, being installed is
  // enough to count as connected.
  const auth: AuthState = path
    ? await (options.authOf?.(spec, path) ?? Promise.resolve(connected)).catch(() => ({
        ...({ state: 'signed-out', detail: t("Couldn't read its sign-in") } as const),
      }))
    : { state: 'not-installed' }
  const available = auth.state === 'connected'
  const read = options.modelsOf?.(spec)
  return {
    id,
    kind: id,
    label,
    available,
    auth,
    install: { ...install, command: installCommandForPlatform(install) },
    ...(note && { note: t(note) }),
    ...(path && { detail: path }),
    models: read?.models ?? [...spec.models],
    ...(read && { modelLabels: read.labels }),
    ...(efforts && { efforts: [...efforts] }),
    ...(!available && { problem: path ? 'Signed out' : `${bins[0]} isn't installed` }),
  }
}

async function detectModelServer(
  server: ModelServer & { hasKey?: boolean; install?: ProviderInfo['install'] },
  getApiKey: (id: string) => Promise<string | null>,
  { ask }: DetectOptions,
): Promise<ProviderInfo> {
  const { id, label, baseUrl, hasKey = false, install } = server
  const apiKey = hasKey ? await getApiKey(id) : null
  // The rejection is turned into a value, so `answer` is either the list of models or the error.
  const answer = await listModels(baseUrl, { apiKey, ...(ask && { ask }) }).catch((error: Error) => error)
  const models = Array.isArray(answer) ? answer : []
  // The empty list must be checked last: `models` is also empty after an error, and a stopped
  // server would be reported as having no models.
  const problem =
    answer instanceof KeyRefused
      ? 'Key refused'
      : answer instanceof Error
        ? `Not running at ${baseUrl}`
        : models.length === 0
          ? 'No models loaded'
          : null
  return {
    id,
    kind: 'openai-compatible',
    label,
    available: !problem,
    detail: baseUrl,
    models,
    hasKey,
    ...(problem && { problem }),
    ...(install && { install }),
  }
}
