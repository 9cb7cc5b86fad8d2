import { randomBytes } from "node:crypto";

/** Names something that only its holder may use. With 256 random bits, no two are ever equal. */
export const newToken = (): string => randomBytes(32).toString("hex");

export const isToken = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
