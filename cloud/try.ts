import { killRepeatedly } from './testing/kills.ts'

const t = Date.now()
console.log(await killRepeatedly(Number(process.argv[2] ?? 4)), Date.now() - t)
process.exit(0)
