import type { ConnectorView } from '../../../../shared/agents/connectors.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { attempt } from '../../../reads.ts'
import { Box, type BoxValue, useBox } from '../box.ts'
import { setupApi } from '../service.ts'

const connectorsList = new Box<ConnectorView>(
  async () => (await setupApi()?.connectors()) ?? [],
  (changed) => setupApi()?.onConnectors(changed),
)

export const useConnectors = (): BoxValue<ConnectorView> => useBox(connectorsList)

/**
 * Runs `step`, which changes connectors, and shows the list that it returns. Returns false if it failed; the user has
 * then seen the error.
 */
export async function changeConnectors(step: () => Promise<ConnectorView[]>): Promise<boolean> {
  const done = await attempt(step)
  if (done) connectorsList.set({ list: done.value, loading: false, error: null })
  return done !== null
}

/** Like `changeConnectors`, for a `step` that returns only the connector it changed, such as a test or a sign-in. */
export const updateConnector = (step: () => Promise<ConnectorView>): Promise<boolean> =>
  changeConnectors(async () => {
    const view = await step()
    return connectorsList.get().list.map((each) => (each.id === view.id ? view : each))
  })

export const testConnector = (id: string): Promise<boolean> =>
  updateConnector(() => setupApi()!.testConnector!({ id }))

export function connectorStatus({ enabled, state, tools }: ConnectorView): string {
  if (!enabled) return t('Off')
  if (state === 'sign-in') return t('Sign in needed')
  if (state === 'error') return t('Doesn’t answer')
  if (state === 'connected') return t('Connected')
  return tools.length > 0 ? t('On') : t('Not tried yet')
}
