/**
 * Gives TypeScript callers the types of the import resolver.
 */
export declare const root: string;
export declare function resolveImport(from: string, source: string): string | undefined;
