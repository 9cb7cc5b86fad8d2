declare function setTimeout(step: () => void, delayMs?: number): unknown;
declare function clearTimeout(timer: unknown): void;
declare class File {
  readonly name: string;
}
declare class URL {
  static canParse(address: string): boolean;
  constructor(address: string);
  readonly hostname: string;
  readonly protocol: string;
}
