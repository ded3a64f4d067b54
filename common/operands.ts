/** No page is as large; damaged files name such places. */
const FARTHEST = 1e7

/**
 * Numbers as operands of a content stream, which knows no exponents (ISO 32000-1, 7.3.3). Thousandths are
 * finer than anybody sees.
 */
export const operands = (...values: number[]): string =>
  values
    .map(value => Number(Math.max(-FARTHEST, Math.min(FARTHEST, value)).toFixed(3)) || 0)
    .join(' ')
