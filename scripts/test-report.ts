import { JsonReporter, type SerializedError, type TestModule } from 'vitest/node'

/**
 * Writes the JSON report of a test run, and adds `hasOtherErrors` to it. This field says whether there were errors that
 * don't belong to a failed file, for example because the process of a test file was killed. Vitest's own report doesn't
 * show them.
 */
export default class TestReport extends JsonReporter {
  #errors: readonly SerializedError[] = []

  // Vitest passes no options if the reporter is named on the command line
  constructor(options: ConstructorParameters<typeof JsonReporter>[0] = {}) {
    super(options)
  }

  override async onTestRunEnd(modules: readonly TestModule[], errors: readonly SerializedError[] = []) {
    this.#errors = errors
    await super.onTestRunEnd(modules)
  }

  override async writeReport(text: string) {
    const report = JSON.parse(text) as { testResults: { name: unknown; status: string }[] }
    const failedFiles = report.testResults.filter(({ status }) => status === 'failed').map(({ name }) => name)
    const hasOtherErrors = this.#errors.some((error) => !failedFiles.includes(error.VITEST_TEST_PATH))
    await super.writeReport(JSON.stringify({ ...report, hasOtherErrors }))
  }
}
