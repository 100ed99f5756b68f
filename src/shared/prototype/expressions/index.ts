export * from './parse.ts'
export * from './pieces.ts'
export * from './tokens.ts'
