import angular from 'angular-eslint';
import tseslint from 'typescript-eslint';
import layers from './tools/lint/layers.js';
import shownState from './tools/lint/shown-state.js';

const assetAddress =
  'Begin the address with "/assets/": on an iPhone, pages and assets have different base addresses.';
const assetAttribute = { selector: 'TextAttribute[value=/^([.][/])?assets[/]/]', message: assetAddress };
/** Matches a word, except these names, which are the same in all languages. */
const word = '\\b(?!(Ravelin|Virelle|Pellor|Chain|Captcha)\\b)[A-Za-z][a-z]+';
const withoutId = 'Give the text an id, as in i18n="@@area.name": it would be English in all languages.';

export default tseslint.config(
  {
    ignores: [
      '.data/',
      'dist/',
      'www/',
      'android/',
      'ios/',
      '.angular/',
      'node_modules/',
      'test-results/',
      'src/assets/',
      'try.ts', // the README's example
    ],
  },
  {
    files: ['**/*.ts'],
    extends: [tseslint.configs.recommended, tseslint.configs.stylistic, angular.configs.tsRecommended],
    processor: angular.processInlineTemplates,
    plugins: { ravelin: { rules: { layers, 'shown-state': shownState } } },
    rules: {
      'ravelin/layers': 'error',
      'no-restricted-syntax': [
        'error',
        {
          selector: 'ObjectExpression > SpreadElement > ObjectExpression',
          message:
            'Write the fields out, one a line: the compiler finds no misspelt field in a spread literal.',
        },
        {
          selector: 'NewExpression[callee.name="Error"] > TaggedTemplateExpression[tag.name="$localize"]',
          message: 'Throw a UserFacingError: users do not get to read the words of any other.',
        },
        { selector: 'Literal[value=/^([.][/])?assets[/]/]', message: assetAddress },
        { selector: 'TemplateElement[value.raw=/["(]([.][/])?assets[/]/]', message: assetAddress },
      ],
      '@typescript-eslint/consistent-type-imports': 'error',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
      '@typescript-eslint/no-empty-function': 'off',
      // Selectors have several prefixes, mostly by owner: w- wallet, ky- operator services, vo- and common- kit.
      '@angular-eslint/component-selector': 'off',
      '@angular-eslint/directive-selector': 'off',
      // This rule would demand that the classes in `bases.ts` name an Angular interface for each lifecycle hook.
      '@angular-eslint/use-lifecycle-interface': 'off',
      '@angular-eslint/no-input-rename': 'off',
      '@angular-eslint/no-output-rename': 'off',
    },
  },
  {
    // The files of `tsconfig.json`, because this rule needs their types. The cache of `npm test lint` keeps the result
    // of an unchanged file, even if a function that it calls has become asynchronous.
    files: ['**/*.ts'],
    ignores: ['e2e/samples/**', 'src/shell/request-router/service-worker.ts'],
    languageOptions: { parserOptions: { project: 'tsconfig.json' } },
    rules: { '@typescript-eslint/no-floating-promises': 'error' },
  },
  { files: ['src/pages/**/*.ts'], rules: { 'ravelin/shown-state': 'error' } },
  {
    files: ['**/*.html'],
    extends: [angular.configs.templateRecommended, angular.configs.templateAccessibility],
    rules: {
      'no-restricted-syntax': ['error', assetAttribute],
      // The app is made for phones, where people tap and rarely use a keyboard.
      '@angular-eslint/template/click-events-have-key-events': 'off',
      '@angular-eslint/template/interactive-supports-focus': 'off',
    },
  },
  {
    files: ['src/{pages,shell,ui-kit}/**/*.html'],
    ignores: ['src/shell/request-router/*.html'],
    rules: {
      'no-restricted-syntax': [
        'error',
        assetAttribute,
        { selector: `Text[value=/${word}/]:not([i18n] *)`, message: withoutId },
        { selector: `BoundText[value.source=/(^|}})[^{]*${word}/]:not([i18n] *)`, message: withoutId },
        {
          selector: `TextAttribute[name!="chain"][value=/^(?=[A-Z])${word}/]:not([i18n])`,
          message: withoutId,
        },
      ],
    },
  },
  {
    files: ['src/toolkit/**/*.ts', 'src/chain-core/**/*.ts'],
    rules: {
      // These classes get their services from our own module store, not from Angular.
      '@angular-eslint/prefer-inject': 'off',
      // The class `BundleCoreModule` gets the services of hosts from an interface of the same name.
      '@typescript-eslint/no-empty-object-type': ['error', { allowInterfaces: 'with-single-extends' }],
      'no-restricted-imports': ['error', { patterns: ['@angular/*', 'rxjs', 'rxjs/*', '@capacitor/*'] }],
      'no-restricted-globals': ['error', 'document', 'window', 'localStorage', 'sessionStorage'],
    },
  },
);
