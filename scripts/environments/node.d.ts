// The build puts the file's text into the program.
declare module "*.md?raw" {
  const text: string;
  export default text;
}
