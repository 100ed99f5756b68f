/*
 * Registers the Vuzir connection dialog host at the place `over.vuzir-images`.
 */
import type { Feature } from '../../registry.ts'
import { VuzirConnectDialogHost } from './VuzirConnectDialogHost.tsx'

export const feature: Feature = { places: { 'over.vuzir-images': VuzirConnectDialogHost } }
