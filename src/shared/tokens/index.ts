/** Design-token files: one mode of a collection as JSON. */
export { localIdOf } from './form.ts'
export * from './read.ts'
export * from './write.ts'
