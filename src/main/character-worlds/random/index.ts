export { type CounterPrng, createCounterPrng, uniformInt } from "./counter-prng.ts";
