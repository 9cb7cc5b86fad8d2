declare function setTimeout(step: () => void, delayMs?: number): unknown;
declare function clearTimeout(timer: unknown): void;
declare class File {
  readonly name: string;
}
