/** The parts of the package that are used here: it reads and writes the project files of Xcode. */
declare module 'xcode' {
  /** Beside each object, under its key with "_comment" behind it, lies its name. */
  export type XcodeObjects = Record<string, unknown>;
  export interface XcodeProject {
    readonly hash: { readonly project: { readonly objects: Record<string, XcodeObjects> } };
    parseSync(): void;
    writeSync(): string;
  }
  export function project(file: string): XcodeProject;
}
