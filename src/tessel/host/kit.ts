// The page elements of the platform's modules, for whoever writes them into a page.
import './bars';
import './files';
import './haptics';
import './network';
import './plugins';
import './scanner-element';
import './service-worker';
import './subscriptions';
