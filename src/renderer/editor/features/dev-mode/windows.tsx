/*
 * Groups Dev Mode's windows into two components, so that the status windows can be mounted
 * separately from the code and playground ones.
 */
import { CompareWindow } from './compare/CompareWindow.tsx'
import { CodeConnectWindow } from './connect/CodeConnectWindow.tsx'
import { Playground } from './playground/Playground.tsx'
import { StatusMenu } from './review/StatusMenu.tsx'

export const StatusWindows = () => (
  <>
    <StatusMenu />
    <CompareWindow />
  </>
)

export const ConnectAndPlaygroundWindows = () => (
  <>
    <CodeConnectWindow />
    <Playground />
  </>
)
