export * from "./launches.ts";
export { tempFolders } from "./machine.ts";
