import Korvel.Ui

// The ground that screens are drawn on.
WindowLayers { }
