import { QRCodeDecoderWorker } from './qr-decoder';
import { expose, transferHandlers } from './remote-calls';

// Pixels arrive as the plain record that the reader takes.
transferHandlers.set('ImageData', { deserialize: (image: object) => image });
expose(new QRCodeDecoderWorker());
