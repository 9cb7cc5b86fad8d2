const WHAT_FOR =
  "What the command does and what it is for: one short sentence for the user, in the user's language and without " +
  "technical terms. The user reads it in the list of steps, and when asked for permission.";

/** The engine's schema library. */
interface Schema {
  annotate(annotations: { readonly description: string }): Schema;
}

interface Parameters {
  readonly fields: { readonly command: Schema };
  mapFields(change: (fields: object) => object): Parameters;
}

/** The engine's definition of a command lacks the parameter, so no model would say why it runs one. */
export function withReason(parameters: Parameters): Parameters {
  const description = parameters.fields.command.annotate({ description: WHAT_FOR });
  return parameters.mapFields((fields) => ({ description, ...fields }));
}
