import type { Confirmation, Risk } from "../../../shared/web-systems/index.ts";

/** Of a system and of each of its actions. */
export const ID_RE = /^[a-z][a-z0-9-]{1,63}$/;

export interface SpecAction {
  readonly id: string;
  readonly name: string;
  readonly intentExamples: readonly string[];
  readonly risk: Risk;
  readonly confirmation: Confirmation;
  /** Where the action starts: an endpoint, the address of a page, a path through the menus, or nothing. */
  readonly entry: string;
  readonly steps: readonly string[];
  /** Locator texts and records of form fields. */
  readonly selectors?: readonly unknown[];
}

/** `web-system-spec.json`: what the system is, and what its skill shall do there. */
export interface WebSystemSpec {
  readonly id: string;
  readonly name: string;
  readonly systemName: string;
  readonly baseUrl: string;
  readonly allowedDomains: readonly string[];
  readonly summary: string;
  readonly actions: readonly SpecAction[];
}
