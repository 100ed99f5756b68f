import { readFileSync } from 'node:fs'

/**
 * Returns a process's current and peak memory use. Returns null if the process has ended, and on systems other than
 * Linux.
 */
export function memoryOfProcess(pid: number): { workingSetKB: number; peakWorkingSetKB: number } | null {
  if (process.platform !== 'linux') return null
  try {
    const status = readFileSync(`/proc/${pid}/status`, 'utf8')
    const kilobytes = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0)
    return { workingSetKB: kilobytes('VmRSS'), peakWorkingSetKB: kilobytes('VmHWM') }
  } catch {
    return null
  }
}
