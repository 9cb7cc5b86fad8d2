/** Every failure of the SDK but a connection that was lost or never made. */
export class SdkError extends Error {
  readonly code: string;
  /** Of a request that the control server refused. */
  declare readonly status?: number;
  /** Of a child run that failed. */
  declare readonly exitCode?: number;

  constructor(code: string, text = code, facts: { status?: number; exitCode?: number } = {}) {
    super(`${code}: ${text}`);
    this.code = code;
    Object.assign(this, facts);
  }
}
