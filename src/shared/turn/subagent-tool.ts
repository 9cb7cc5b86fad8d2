export const isSubagentTool = ({ name }: { readonly name?: string }): boolean =>
  name?.toLowerCase() === "task";
