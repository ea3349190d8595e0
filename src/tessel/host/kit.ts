// Defines the custom elements of the platform's modules, such as `<tessel-network>`.
import './bars';
import './files';
import './haptics';
import './network';
import './plugins';
import './scanner-element';
import './service-worker';
import './subscriptions';
