export * from './colors.ts'
export * from './missing.ts'
export * from './records.ts'
export * from './search.ts'
