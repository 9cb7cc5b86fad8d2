/**
 * Packs only the fields that are named. The character channels work out the owner themselves, so whatever else
 * a record of the page holds, such as an account or a file path, stays in the page.
 */
export function only<Request extends object>(
  ...names: (keyof Request & string)[]
): (request: Request) => [unknown] {
  return (request) => {
    const given: Partial<Request> = request ?? {};
    return [Object.fromEntries(names.map((name) => [name, given[name]]))];
  };
}
