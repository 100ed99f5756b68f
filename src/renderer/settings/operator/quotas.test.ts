/*
 * Checks the short texts for resource usage and the content of limit fields.
 */
import { expect, test } from 'vitest'
import { formatResourceUsage, limitInputText } from './quotas.ts'

test('formats usage with short units, and limits for their input field', () => {
  // Storage keeps its zeros, as in "1.50 GB", while other metrics drop them, as in "2B".
  const cases: [metric: string, n: number, text: string][] = [
    ['server_storage_bytes', 1_500_000_000, '1.50 GB'],
    ['r2_storage_bytes', 500_000_000, '500 MB'],
    ['workers_cpu_ms', 1500, '1.5K ms'],
    ['do_duration_gbs', 2_000_000_000, '2B GB-s'],
    ['do_duration_gbs', 12, '12 GB-s'],
    ['requests', 999, '999'],
    ['requests', 1_234_567, '1.23M'],
  ]
  for (const [metric, n, text] of cases) expect(formatResourceUsage(metric, n)).toBe(text)
  // 2_000_000 bytes are entered as 2 megabytes; a count stays unchanged.
  expect([limitInputText('storage_bytes', 2_000_000), limitInputText('previews', 50)]).toEqual(['2', '50'])
})
