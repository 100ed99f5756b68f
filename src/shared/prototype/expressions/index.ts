export * from './parse.ts'
export * from './segments.ts'
export * from './tokens.ts'
