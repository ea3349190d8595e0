/** Finds fields of pages and their parts that templates can read and code can change, but that have no decorator. */
export default {
  meta: {
    type: 'problem',
    schema: [],
    messages: {
      silent:
        'A change of "{{name}}" is never shown: give it @State(), or make it private or readonly if no template reads it.',
    },
  },
  create: (context) => ({
    'ClassBody > PropertyDefinition'(field) {
      const isPage = /(Page|Base)$/.test(field.parent.parent.superClass?.name);
      const isFixed = field.static || field.readonly || field.accessibility === 'private';
      if (!isPage || isFixed || field.decorators.length) return;
      context.report({ node: field, messageId: 'silent', data: { name: field.key.name } });
    },
  }),
};
