import type { ConnectorView } from '../../../../shared/agents/connectors.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { attempt } from '../../../reads.ts'
import { Box, type BoxValue, useBox } from '../box.ts'
import { setupApi } from '../service.ts'

const connectorsBox = new Box<ConnectorView>(
  async () => (await setupApi()?.connectors()) ?? [],
  (changed) => setupApi()?.onConnectors(changed),
)

export const useConnectors = (): BoxValue<ConnectorView> => useBox(connectorsBox)

/** Does something to them and shows the list that is answered; false when it failed, which the person has read. */
export async function changeConnectors(step: () => Promise<ConnectorView[]>): Promise<boolean> {
  const done = await attempt(step)
  if (done) connectorsBox.set({ list: done.value, loading: false, error: null })
  return done !== null
}

/** Asks one connector for its tools, or signs in with it. */
export const updateConnector = (step: () => Promise<ConnectorView>): Promise<boolean> =>
  changeConnectors(async () => {
    const view = await step()
    return connectorsBox.get().list.map((each) => (each.id === view.id ? view : each))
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
