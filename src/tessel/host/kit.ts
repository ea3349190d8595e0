// The page elements of the platform's modules, for pages that contain them.
import './bars';
import './files';
import './haptics';
import './network';
import './plugins';
import './scanner-element';
import './service-worker';
import './subscriptions';
