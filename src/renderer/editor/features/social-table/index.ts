import type { Feature } from '../../registry.ts'
import { PostsTable } from './PostsTable.tsx'

/** A table of the board's posts in which their texts can be edited, and the import of posts from a CSV file. */
export const feature: Feature = { places: { 'view.social-table': PostsTable } }
