// Errors that no test has expected fail it, and so do expected ones that never come.

export class Errors {
  readonly #seen: string[] = []
  readonly #expected: RegExp[] = []

  /** An error as the program reports it, with its stack. */
  add(...reports: string[]): void {
    this.#seen.push(...reports)
  }

  /** The test provokes errors of this kind. At least one of them must come. */
  expect(kind: RegExp): void {
    this.#expected.push(kind)
  }

  /** Call it when no more can come. Each error fails one check. */
  check(): void {
    const seen = this.#seen.splice(0)
    const expected = this.#expected.splice(0)
    const surprises = seen.filter(error => !expected.some(kind => kind.test(error)))
    const missing = expected.filter(kind => !seen.some(error => kind.test(error)))
    const problems = [
      ...new Set(surprises),
      ...missing.map(kind => `This error was expected and never came: ${kind}`)
    ]
    if (problems.length) throw new Error(`The program has reported errors.\n${problems.join('\n')}`)
  }
}
