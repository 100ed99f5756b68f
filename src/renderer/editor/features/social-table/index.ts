import type { Feature } from '../../registry.ts'
import { PostsTable } from './PostsTable.tsx'

/** The board's posts as a table, and posts made from one. */
export const feature: Feature = { places: { 'view.social-table': PostsTable } }
