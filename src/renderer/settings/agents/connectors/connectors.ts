import type { ConnectorView } from '../../../../shared/agents/connectors.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { runOrShowError } from '../../../load-and-run.ts'
import { getSetupApi } from '../service.ts'
import { SharedList, type SharedListState, useSharedList } from '../shared-list.ts'

const connectorsList = new SharedList<ConnectorView>(
  async () => (await getSetupApi()?.connectors()) ?? [],
  (changed) => getSetupApi()?.onConnectors(changed),
)

export const useConnectors = (): SharedListState<ConnectorView> => useSharedList(connectorsList)

/**
 * Runs `sendRequest`, which changes connectors, and shows the list that it returns. Returns false if it failed; the
 * user has then seen the error.
 */
export async function runAndStoreConnectors(sendRequest: () => Promise<ConnectorView[]>): Promise<boolean> {
  const done = await runOrShowError(sendRequest)
  if (done) connectorsList.set({ list: done.value, loading: false, error: null })
  return done !== null
}

/**
 * Like `runAndStoreConnectors`, but for requests that return only the changed connector instead of the whole list, such
 * as a test or a sign-in.
 */
export const runAndStoreConnector = (sendRequest: () => Promise<ConnectorView>): Promise<boolean> =>
  runAndStoreConnectors(async () => {
    const view = await sendRequest()
    return connectorsList.get().list.map((each) => (each.id === view.id ? view : each))
  })

export const testConnector = (id: string): Promise<boolean> =>
  runAndStoreConnector(() => getSetupApi()!.testConnector!({ id }))

export function connectorStatusText({ enabled, state, tools }: ConnectorView): string {
  if (!enabled) return t('Off')
  if (state === 'sign-in') return t('Sign in needed')
  if (state === 'error') return t('Doesn’t answer')
  if (state === 'connected') return t('Connected')
  return tools.length > 0 ? t('On') : t('Not tried yet')
}
