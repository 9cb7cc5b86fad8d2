/*
 * Wraps the shell's secret storage in one `Secrets` object that the service area reads too.
 */
import { Secrets } from "../../secrets/index.ts";
import type { Application } from "../application.ts";

export interface SecretsArea {
  readonly secrets: Secrets;
}

export const wireSecrets = ({ shell }: Application): SecretsArea => ({ secrets: new Secrets(shell.secrets) });
