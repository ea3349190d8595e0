/*
 * A lint rule that keeps imports pointing down the layers and free of circles. For each import or
 * re-export, it resolves the target, compares the two layers, then searches the target's own
 * imports for a way back to the linted file. That search reads files from disk and keeps their
 * imports in a graph shared by all files of the run.
 */
import { readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { resolveImport, root } from './imports.js';

/** The lowest layer first. A file imports only from its own layer and from lower ones. */
const LAYERS = [
  ['src/toolkit/', 'src/assets/'],
  ['src/chain-core/'],
  ['src/chains/vocabulary/'],
  ['src/shell/framework/', 'src/shell/device/', 'src/shell/request-router/', 'src/shell/qr-worker/'],
  ['src/ui-kit/'],
  ['src/wallet/'],
  ['src/chains/', 'src/tessel/'],
  ['src/wallet/services/'],
  ['src/shell/services/'],
  ['src/pages/'],
  ['src/shell/'],
  ['operator/', 'e2e/', 'tools/', ''],
];

/** The longest matching folder decides, so that `src/chains/vocabulary/` doesn't count as `src/chains/`. */
function layerOf(file) {
  // The length starts at -1 so that the empty folder, of length 0, can match any file.
  // `src/chains/vocabulary/a.ts` matches 11 characters in layer 6 but 22 in layer 2, so it gets 2.
  let best = { layer: -1, length: -1 };
  LAYERS.forEach((folders, layer) => {
    for (const folder of folders) {
      if (file.startsWith(folder) && folder.length > best.length) best = { layer, length: folder.length };
    }
  });
  return best.layer;
}

/**
 * Skips `import type` and `import(…)`, but takes imports without `from`, which still run the file.
 */
const VALUE_IMPORT = /^\s*(?:import|export)\s+(?!type\b)(?:[^'"`;]*?\sfrom\s+)?['"]([^'"]+)['"]/gm;
const graph = new Map();

function valueImports(file) {
  if (!graph.has(file)) {
    const text = file.endsWith('.ts') ? readFileSync(join(root, file), 'utf8') : '';
    const found = [...text.matchAll(VALUE_IMPORT)].map((match) => resolveImport(file, match[1]));
    graph.set(file, found.filter(Boolean));
  }
  return graph.get(file);
}

/** Returns the files through which one file imports another, with both ends, or undefined if it doesn't import it. */
function findCircle(from, to, seen = new Set()) {
  if (from === to) return [to];
  // A file already searched can't lead to the goal by another route. This also ends the search in
  // circles that don't include the goal.
  if (seen.has(from)) return undefined;
  seen.add(from);
  for (const next of valueImports(from)) {
    const circle = findCircle(next, to, seen);
    if (circle) return [from, ...circle];
  }
  return undefined;
}

export default {
  meta: {
    type: 'problem',
    schema: [],
    messages: {
      up: '{{file}} is in a higher layer: a file imports only from its own layer and from lower ones.',
      circle: 'These files import each other in a circle: {{circle}}.',
    },
  },
  create(context) {
    const file = relative(root, context.filename).split(sep).join('/');
    const layer = layerOf(file);
    const check = (node) => {
      const source = node.source;
      // An export without `from` has no source, and a computed `import(…)` has no fixed one.
      if (typeof source?.value !== 'string') return;
      const target = resolveImport(file, source.value);
      if (!target) return;
      if (layerOf(target) > layer) context.report({ node: source, messageId: 'up', data: { file: target } });
      const isType =
        node.importKind === 'type' || node.exportKind === 'type' || node.type === 'ImportExpression';
      // Type-only and dynamic imports must respect the layers but may close a circle. For a → b →
      // a, the search from b returns [b, a], and the report puts a in front.
      const circle = isType ? undefined : findCircle(target, file);
      if (circle)
        context.report({
          node: source,
          messageId: 'circle',
          data: { circle: [file, ...circle].join(' → ') },
        });
    };
    return {
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    };
  },
};
