export * from './fig-file.ts'
export * from './import.ts'
export * from './local-copy.ts'
export { tooLarge } from './unpack.ts'
