export interface EngineLogin {
  readonly baseUrl: string;
  /** Without it any program on the machine could prompt the agent, and so run commands. */
  readonly password: string;
}

export const headersOf = ({ password }: EngineLogin): { authorization: string } => ({
  authorization: `Basic ${Buffer.from(`opencode:${password}`).toString("base64")}`,
});
