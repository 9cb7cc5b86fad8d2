const WHAT_FOR =
  "What the command does for the user, in 3 to 10 plain words of their language. They read it in the list of steps, " +
  "and when asked for permission.";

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
