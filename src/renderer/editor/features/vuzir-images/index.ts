import type { Feature } from '../../registry.ts'
import { VuzirImagesHost } from './VuzirImagesHost.tsx'

export const feature: Feature = { places: { 'over.vuzir-images': VuzirImagesHost } }
