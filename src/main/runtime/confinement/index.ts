export * from "./launches.ts";
export { engineTempFolder, tempFolders } from "./machine.ts";
