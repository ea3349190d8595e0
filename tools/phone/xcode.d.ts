/** The parts of the package that are used here: it reads and writes the project files of Xcode. */
declare module 'xcode' {
  /** Objects by key. The key with "_comment" after it has the object's name. */
  export type XcodeObjects = Record<string, unknown>;
  export interface XcodeProject {
    readonly hash: { readonly project: { readonly objects: Record<string, XcodeObjects> } };
    parseSync(): void;
    writeSync(): string;
  }
  export function project(file: string): XcodeProject;
}
