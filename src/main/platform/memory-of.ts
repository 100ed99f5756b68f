import { readFileSync } from 'node:fs'

/** What a process holds in memory, and has held at most. Null where the system doesn't tell, or it has ended. */
export function memoryOf(pid: number): { workingSetKB: number; peakWorkingSetKB: number } | null {
  if (process.platform !== 'linux') return null
  try {
    const status = readFileSync(`/proc/${pid}/status`, 'utf8')
    const kilobytes = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0)
    return { workingSetKB: kilobytes('VmRSS'), peakWorkingSetKB: kilobytes('VmHWM') }
  } catch {
    return null
  }
}
