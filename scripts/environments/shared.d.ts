/**
 * Declares by hand a narrow set of globals that both browsers and Node.js provide, without the
 * type library of either. A timer is `unknown` because browsers answer a number and Node.js an
 * object; callers can only hand it back to `clearTimeout`.
 */
declare function setTimeout(step: () => void, delayMs?: number): unknown;
declare function clearTimeout(timer: unknown): void;
declare class File {
  readonly name: string;
}
declare class URLSearchParams {
  constructor(query: string);
  entries(): Iterable<[name: string, value: string]>;
}
declare class URL {
  constructor(address: string, base?: string);
  readonly href: string;
  readonly origin: string;
  readonly hostname: string;
  readonly protocol: string;
  readonly pathname: string;
  readonly search: string;
  readonly hash: string;
}
declare class TextDecoder {
  constructor(charset?: string, options?: { fatal: boolean });
  readonly encoding: string;
  decode(bytes: Uint8Array, options?: { stream: boolean }): string;
}
declare class TextEncoder {
  encode(text: string): Uint8Array;
}
declare function btoa(bytes: string): string;
declare function atob(base64: string): string;
