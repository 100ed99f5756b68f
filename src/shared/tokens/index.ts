/** Design token files, which contain one mode of a variable collection as JSON. */
export { parseVuzirId } from './format.ts'
export * from './read.ts'
export * from './write.ts'
