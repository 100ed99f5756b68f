declare module 'virtual:usage-index' {
  const index: import('./types.ts').UsageIndex
  export default index
}
