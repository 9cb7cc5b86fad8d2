export {
  agreeToHosts,
  gitServersOf,
  hostOf,
  newHosts,
  withdrawHosts,
} from "./git-servers.ts";
export { outermost } from "./later-covers.ts";
export * from "./launches.ts";
export {
  engineTempFolder,
  holdsForeignTempFiles,
  keptInTemp,
  noteMadeInTemp,
  tempFolders,
} from "./machine.ts";
