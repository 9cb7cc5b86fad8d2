export type Frame = string | Uint8Array<ArrayBuffer>;

/** The code with which the main process closes the socket of a page whose line it has forgotten. */
export const LINE_FORGOTTEN = 4404;

const CONFIRM_AFTER_MS = 250;

/**
 * Carries frames in their order and each exactly once, however often the socket under it breaks. Both ends
 * count what has arrived and keep what the other has not confirmed; a new socket goes on from there.
 */
export class Line {
  readonly #onFrame: (frame: string | Uint8Array) => void;
  #transmit: ((frame: Frame) => void) | null = null;
  #unconfirmed: Frame[] = [];
  #confirmed = 0;
  #received = 0;
  #confirmTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(onFrame: (frame: string | Uint8Array) => void) {
    this.#onFrame = onFrame;
  }

  get received(): number {
    return this.#received;
  }

  send(frame: Frame): void {
    this.#unconfirmed.push(frame);
    this.#transmit?.(frame);
  }

  /** Goes on over a new socket whose other end has received so many frames. */
  attach(transmit: (frame: Frame) => void, othersReceived: number): void {
    this.#confirm(othersReceived);
    this.#transmit = transmit;
    for (const frame of this.#unconfirmed) transmit(frame);
  }

  detach(): void {
    this.#transmit = null;
    clearTimeout(this.#confirmTimer);
    this.#confirmTimer = undefined;
  }

  receive(frame: string | Uint8Array): void {
    const confirmed = readConfirmation(frame);
    if (confirmed !== null) {
      this.#confirm(confirmed);
      return;
    }
    this.#received += 1;
    this.#confirmTimer ??= setTimeout(() => {
      this.#confirmTimer = undefined;
      this.#transmit?.(confirmation(this.#received));
    }, CONFIRM_AFTER_MS);
    this.#onFrame(frame);
  }

  #confirm(count: number): void {
    this.#unconfirmed.splice(0, count - this.#confirmed);
    this.#confirmed = Math.max(this.#confirmed, count);
  }
}

/** No frame begins like this: they are JSON texts or bytes. The first one on a socket opens the line. */
export function confirmation(received: number): string {
  return `#${received}`;
}

export function readConfirmation(frame: string | Uint8Array): number | null {
  return typeof frame === "string" && /^#\d{1,15}$/.test(frame) ? Number(frame.slice(1)) : null;
}
