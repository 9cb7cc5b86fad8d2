/** A Fenwick tree over weights: a weighted draw and a removal each take logarithmic time. */
export class WeightTree {
  readonly #sums: Float64Array;
  readonly #weights: number[];
  #total = 0;

  constructor(weights: readonly number[]) {
    this.#sums = new Float64Array(weights.length + 1);
    this.#weights = [...weights];
    for (const [index, weight] of weights.entries()) this.#add(index, weight);
  }

  get total(): number {
    return this.#total;
  }

  /** The position keeps its place and can no longer be drawn. */
  remove(index: number): void {
    this.#add(index, -(this.#weights[index] ?? 0));
    this.#weights[index] = 0;
  }

  /** The first position whose running sum exceeds the ticket, which lies below the total. */
  select(ticket: number): number {
    let passed = 0;
    let rest = ticket;
    for (let stride = 2 ** (31 - Math.clz32(this.#sums.length)); stride > 0; stride >>= 1) {
      const sum = this.#sums[passed + stride];
      if (sum === undefined || sum > rest) continue;
      passed += stride;
      rest -= sum;
    }
    return passed;
  }

  #add(index: number, delta: number): void {
    this.#total += delta;
    for (let node = index + 1; node < this.#sums.length; node += node & -node) {
      this.#sums[node] = (this.#sums[node] ?? 0) + delta;
    }
  }
}
