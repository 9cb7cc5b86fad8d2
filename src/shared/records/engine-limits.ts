/** Limits that an outside program sets for its turn. The turn then runs in an engine that is configured with them. */
export type EngineLimits = {
  /** No other tool is offered to the model. */
  readonly allowedTools?: readonly string[];
  /** How often the model is called before it has to answer without tools. */
  readonly maxSteps?: number;
};
