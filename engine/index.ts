/** The engine's only door for pages. */
export * from './engine.ts'
