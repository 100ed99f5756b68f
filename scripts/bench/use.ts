// Measures designing with mouse and keyboard in a document with 50,000 layers, in the real application. A mobile screen
// is drawn, copied, undone and redone. Measures the script time from each input until all panels show its result.
// Goals: 16 ms in the median, and at most 50 ms.

import { runDesignSession } from './_design-session.ts'
import { median, startLargeDocumentBench } from './_large-editor.ts'

const bench = await startLargeDocumentBench(50_000)
try {
  const steps = await bench.measure(() => runDesignSession(bench))
  const times = steps.map(({ ms }) => ms)
  if (process.env.MIRELO_BENCH_STEPS) {
    for (const { name, ms } of [...steps].sort((a, b) => b.ms - a.ms).slice(0, 40))
      console.error(name.padEnd(18), ms.toFixed(1))
  }
  console.log(`use.median ${median(times).toFixed(1)} ms`)
  console.log(`use.worst ${Math.max(...times).toFixed(1)} ms`)
  console.log(`use.worst.cpu ${Math.max(...steps.map(({ cpuMs }) => cpuMs)).toFixed(1)} ms`)
  console.log(`use.frame ${Math.max(...steps.map(({ frameMs }) => frameMs)).toFixed(1)} ms`)
} finally {
  await bench.stop()
}
