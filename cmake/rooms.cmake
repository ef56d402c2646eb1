# The rooms of the house, from the ground up: a room includes only those before it.
set(ROOMS base model platform containers capture state engine network output cast media titles audio slides live devices
          calls replay control data commands remote selftest shell)
