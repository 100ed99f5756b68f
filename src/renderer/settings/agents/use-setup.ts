/*
 * Returns the service's current state and renders the component again whenever it changes.
 */
import { useSyncExternalStore } from 'react'
import type { AgentSettingsService, AgentSetupState } from './service.ts'

export const useSetup = (service: AgentSettingsService): AgentSetupState =>
  useSyncExternalStore(service.subscribe, service.get)
